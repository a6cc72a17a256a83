import type { SaveRow } from './save-row.ts'

export type HistoryPage = { rows: SaveRow[]; tipNumber: number; branch: string; more: boolean }

/** A page of the current branch by save number, newest first; `from` null starts at the top. */
export async function historyPageQuiet(
  copy: string,
  from: number | null,
  count: number,
  after?: string,
): Promise<HistoryPage> {
  throw new Error('not built')
}
