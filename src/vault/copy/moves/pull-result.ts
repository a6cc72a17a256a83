/** How a pull ended, or a take of some files of a save. */
export type PullResult = {
  ok: boolean
  /** Files of the copy changed. */
  changed: boolean
  code?: string
  error?: string
  detail?: string
  /** What a refused download weighs, and what stands against it. */
  bytes?: number
  limit?: number | null
  free?: number | null
  /** Tells of many clashes that wait to be settled. */
  waiting?: string
  /** Says which folders the project linked there has nothing for any more. */
  unfilled?: string[]
  /** Tells where files went that lay here, shared no more, where others' have come now. */
  aside?: string
  /** The files taken. */
  taken?: string[]
  /** Files asked for whose text was erased from the history: they are left as they are. */
  erased?: string[]
  /** Files asked for that this disk cannot hold, or not beside the others: they are left out. */
  noRoom?: string[]
  /** Never-share lines that the move removed and that were put back. */
  keptNeverShare?: string[]
  /** Never-share lines that a taken never-share list no longer has. */
  droppedNeverShare?: string[]
}

export function notPulled(error: string): PullResult {
  return { ok: false, changed: false, error }
}
