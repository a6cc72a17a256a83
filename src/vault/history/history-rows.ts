import type { SaveRow } from './save-row.ts'

export const HISTORY_PAGE = 500
export const HISTORY_MOST = 20_000

export type HistoryScope = 'all' | 'current'

/** Tells the caller whether a branch was cut at the window. */
export type MoreNote = { more?: boolean }

/** The newest `window` saves of every branch, newest first, without layers. */
export async function historyRows(
  copy: string,
  scope: HistoryScope,
  window: number,
  note?: MoreNote,
): Promise<SaveRow[]> {
  throw new Error('not built')
}
