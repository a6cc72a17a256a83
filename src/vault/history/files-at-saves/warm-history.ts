/*
 * Reads one file at each of a project's newest saves through `fileAtRevisionQuiet`, with several
 * workers taking rows from one shared list. They also share the answer: once one of them sets
 * `stopped`, the others finish the read they are in and take no further row.
 */
import { messageOf } from '../../../base/message-of.ts'
import { getHistoryWindowQuiet } from '../history-window.ts'
import type { SaveRow } from '../save-row.ts'
import { shadowBudget, warmingDepth } from './cache-limits.ts'
import { fileAtRevisionQuiet } from './file-at-revision.ts'
import { isShadowed, shadowUse } from './old-files-cache.ts'

const WORKERS = 5
const MOST_SAVES = 500

type Warmed =
  | { ok: true; warmed: number; skipped: number; stopped?: 'cancelled' | 'budget' }
  | { ok: false; error: string; warmed: 0; skipped: 0 }

/** Writes one file ahead as the newest saves hold it, so that looking back at it needs no engine run. */
export async function warmHistory(
  root: string,
  options: { depth?: number; relPath?: string; signal?: { cancelled?: boolean } } = {},
): Promise<Warmed> {
  // Keeps the depth between 1 and 500: 9000 becomes 500, while 0.5 is cut to 0 and then raised to
  // 1, as NaN is.
  const depth = Math.max(1, Math.min(MOST_SAVES, Math.trunc(options.depth ?? warmingDepth()) || 1))
  let rows: SaveRow[]
  try {
    rows = (await getHistoryWindowQuiet(root, 'all', depth)).rows.slice(0, depth)
  } catch (error) {
    return { ok: false, error: messageOf(error), warmed: 0, skipped: 0 }
  }
  const answer: Extract<Warmed, { ok: true }> = { ok: true, warmed: 0, skipped: 0 }
  const work = async (): Promise<void> => {
    while (!answer.stopped) {
      if (options.signal?.cancelled) {
        answer.stopped = 'cancelled'
        return
      }
      // Nothing is awaited between looking at the list and taking from it, so no two workers get
      // the same row.
      const row = rows.shift()
      if (!row) return
      if (isShadowed(root, row.signature)) answer.skipped++
      else if (shadowUse() >= shadowBudget()) answer.stopped = 'budget'
      else if ((await fileAtRevisionQuiet(root, options.relPath ?? 'README.md', row.signature)).ok) answer.warmed++
      else answer.skipped++
    }
  }
  await Promise.all(Array.from({ length: WORKERS }, work))
  return answer
}
