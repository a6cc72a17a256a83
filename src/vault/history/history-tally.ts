import { ensureNumberIndex } from './number-index.ts'
import { saveAtTime } from './save-at-time.ts'
import type { Tally } from './tally.ts'

type HistoryTally = {
  /** The top number the counts reach up to. */
  tip: number
  tally: Tally
  /** How many saves were made at or after the time asked for. */
  since?: number
}

export async function historyTally(root: string, since?: number | null): Promise<HistoryTally | null> {
  const index = await ensureNumberIndex(root)
  if (!index?.tally) return null
  const answer = { tip: index.hi, tally: index.tally }
  if (typeof since !== 'number' || !Number.isFinite(since)) return answer
  const before = await saveAtTime(root, since - 1)
  return { ...answer, since: Math.max(0, index.hi - (before?.version ?? 0)) }
}
