import type { SaveRow } from '../engine/history-records.ts'

export type { SaveRow } from '../engine/history-records.ts'

/** An id made only of zeros: no save. */
export const ZERO_HASH = /^0+$/

/** The saves in the output of a `--json history` run, in its order (the engine lists newest first). */
export function parseHistoryJson(out: string, root: string, label?: string): SaveRow[] {
  throw new Error('not built')
}

/** Whether the output lists saves, so that a run that failed after listing some still yields them. */
export function hasHistoryEntry(out: string): boolean {
  return out.includes('"tagName":"revisionHistoryEntry"')
}
