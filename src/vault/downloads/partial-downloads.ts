/** A download cut short, or files that a narrower view set aside: kept so that nothing is fetched twice. */
export type PartialDownload = {
  path: string
  repository: string
  bytes: number
  at: number
  kind?: 'set-aside'
  /** Of files set aside: the copy they belong to, and at most the first 1000 of their paths. */
  project?: string
  files?: string[]
}

export const PARTIAL_KEEP_BYTES = 8 * 1024 * 1024

export type Dropped = { ok: true; dropped: PartialDownload[] } | { ok: false; dropped: []; error: string }

export function readPartials(): PartialDownload[] {
  throw new Error('not built yet')
}

export function writePartials(_list: PartialDownload[]): void {
  throw new Error('not built yet')
}

/** Keeps an entry in place of any other for the same folder. */
export function rememberPartial(_entry: PartialDownload): void {
  throw new Error('not built yet')
}

export function forgetPartial(_path: string): void {
  throw new Error('not built yet')
}

export function partialBytes(_path: string): number {
  throw new Error('not built yet')
}

/** The downloads set aside whose folder still exists. */
export function partialDownloads(): PartialDownload[] {
  throw new Error('not built yet')
}

/** Deletes one download set aside, or "all" of them. */
export function dropPartialDownload(_target: string): Dropped {
  throw new Error('not built yet')
}

/** The hidden folder in which a cut-short clone waits beside its destination. */
export function partialClone(_parent: string, _repository: string, _viewKey: string): string {
  throw new Error('not built yet')
}

/** Names the view file among an engine's arguments by its content. */
export function viewKeyOf(_args: readonly string[]): string {
  throw new Error('not built yet')
}

/** Clears what a refused clone left before it is tried again; a large part is set aside instead. */
export function clearRefusedClone(
  _destination: string | null,
  _existedBefore: boolean,
  _repository: string | null,
  _args: readonly string[],
): void {
  throw new Error('not built yet')
}
