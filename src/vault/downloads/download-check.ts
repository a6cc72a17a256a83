/** Whether a download may start, and if not, why. */
export type DownloadVerdict =
  | { go: true; bytes: number; limit: number | null; free: number | null }
  | {
      go: false
      code: 'no_room' | 'over_limit'
      bytes: number
      limit: number | null
      free: number | null
      error: string
    }

export type UnknownSizeVerdict =
  { go: true; note: string } | { go: false; code: 'no_room'; floor: number; free: number; error: string }

export type WeighedSubproject = {
  project: string
  name: string | null
  bytes: number | null
  locked?: true
  /** Its folder in the copy, known after a clone. */
  path?: string
}

/** What a project's newest save weighs on the vault. */
export type HeadWeight = {
  own: number
  bytes: number
  subprojects: WeighedSubproject[]
  signature?: string
}

/** Judges a download of a known size; `yes` lifts the limit, never the disk. */
export function downloadVerdict(_bytes: number, _free: number | null, _yes = false): DownloadVerdict {
  throw new Error('not built yet')
}

export function unknownSizeVerdict(_free: number | null, _disk: number | null): UnknownSizeVerdict {
  throw new Error('not built yet')
}

/** The size of the disk that holds a path, or null. */
export function diskBytesFor(_path: string): number | null {
  throw new Error('not built yet')
}

export type RouteReader = (route: string) => Promise<{ status: number; text: string }>

/** What the chosen entries of a save weigh, or null when the vault cannot tell. */
export function keptWeight(
  _read: RouteReader,
  _save: string,
  _entries: readonly { path: string }[],
): Promise<number | null> {
  throw new Error('not built yet')
}

export function headWeight(_repository: string, _signal?: AbortSignal): Promise<HeadWeight | null> {
  throw new Error('not built yet')
}
