import type { Tally } from './tally.ts'

export type HistoryTally = { tip: number; tally: Tally; since?: number }

export async function historyTally(copy: string, since?: number): Promise<HistoryTally | null> {
  throw new Error('not built')
}
