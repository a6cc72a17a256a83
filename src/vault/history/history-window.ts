import type { HistoryScope, MoreNote } from './history-rows.ts'
import type { SaveRow } from './save-row.ts'

export type HistoryWindow = { rows: SaveRow[]; more: boolean; tipNumber: number; branch: string }

/** The whole history, newest first, with side saves, clash marks and tags. */
export async function getHistoryQuiet(copy: string, scope: HistoryScope = 'all', note?: MoreNote): Promise<SaveRow[]> {
  throw new Error('not built')
}

/** The newest `count` saves of each branch. */
export async function getHistoryWindowQuiet(copy: string, scope: HistoryScope, count: number): Promise<HistoryWindow> {
  throw new Error('not built')
}
