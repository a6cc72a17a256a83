/*
 * Finds a save by time through save numbers, which works only as long as dates don't fall while
 * numbers rise. With index points it reads the stretch between two of them as one page; without
 * them it halves the number range, reading one row per step.
 */
import { historyPageQuiet } from './history-page.ts'
import { ensureNumberIndex, firstWhere, NUMBER_INDEX_FROM } from './number-index.ts'
import { readPosition, topNumber } from './position.ts'
import type { SaveRow } from './save-row.ts'

const MOST_ROWS = 5000

/** The newest save of the current branch made at or before the time, or null. */
export async function saveAtTime(root: string, time: number): Promise<SaveRow | null> {
  const position = await readPosition(root)
  if (!position || !Number.isFinite(time)) return null
  const top = topNumber(position)
  const index = top > NUMBER_INDEX_FROM ? await ensureNumberIndex(root).catch(() => null) : null
  if (!index?.points.length) return bisectSaves(root, time, top)
  // With points at numbers 1, 500 and 1000 and a time between the last two, low is 500, high is
  // 1000 and the page asks for 501 rows.
  const above = firstWhere(index.points, ([, , at]) => at > time)
  const low = index.points[above - 1]?.[0] ?? 1
  const high = index.points[above]?.[0] ?? top
  const page = await historyPageQuiet(root, high, Math.min(high - low + 1, MOST_ROWS))
  return page.rows.find(row => !row.side && isAtOrBefore(row, time)) ?? null
}

async function bisectSaves(root: string, time: number, top: number): Promise<SaveRow | null> {
  let best: SaveRow | null = null
  let low = 1
  let high = top
  // With top 8 and save 5 as the answer, this tries 4, 6 and 5. A number that gives no row counts
  // as too late, so the search moves down.
  while (low <= high) {
    const middle = (low + high) >> 1
    const row = (await historyPageQuiet(root, middle, 1)).rows.find(row => !row.side)
    if (row && isAtOrBefore(row, time)) {
      best = row
      low = middle + 1
    } else high = middle - 1
  }
  return best
}

function isAtOrBefore(row: SaveRow, time: number): boolean {
  // A date that can't be parsed gives NaN, which fails the comparison, so its row is never chosen.
  return Date.parse(row.date) <= time
}
