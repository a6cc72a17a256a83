export type TakeRequest =
  { kind: 'latest' } | { kind: 'save'; revision: string } | { kind: 'folders' | 'files'; paths: string[] }

export type Taken =
  | { ok: true; written: number; bytes: number; setAside?: unknown; note?: string; keptNeverShare?: string[] }
  | {
      ok: false
      error: string
      code?: string
      bytes?: number
      limit?: number | null
      free?: number | null
      keptNeverShare?: string[]
    }

export type Holdings = { ok: boolean; none: boolean; toGet: number | null; free: number | null; error?: string }

/** Brings files down into a copy that holds none, or not all. */
export function takeDownload(_folder: string, _request: TakeRequest, _yes?: boolean): Promise<Taken> {
  throw new Error('not built yet')
}

/** Whether a copy holds no file yet, and how much there is to get. */
export function copyHolds(_folder: string): Promise<Holdings> {
  throw new Error('not built yet')
}
