import { historyPageQuiet } from './history-page.ts'
import { readPosition, topNumber } from './position.ts'
import { saveAt } from './save-at.ts'

const MOST_ROWS = 5000
/** Pages of few sizes, so that one that is remembered serves many questions. */
const ROWS_A_STEP = 500

/**
 * Where a save stands among those that led to the copy's newest one: its number on the line, or beside it, merged in.
 * Null when it is not among them. The save's own record does not tell: an engine that only read of it on the vault has
 * that too.
 */
export async function placeInLine(copy: string, id: string): Promise<number | 'merged in' | null> {
  const save = await saveAt(copy, id, { localOnly: true })
  const position = save && (await readPosition(copy))
  if (!save || !position) return null
  const above = topNumber(position) - save.version
  if (above < 0) return null
  const [there] = (await historyPageQuiet(copy, save.version, 1)).rows.filter(row => !row.side)
  if (there?.signature === save.signature) return save.version
  // Merges are found among what came after it; too far back to look through all of that, it counts as not there.
  if (above >= MOST_ROWS) return null
  const page = await historyPageQuiet(copy, null, ROWS_A_STEP * Math.ceil((above + 1) / ROWS_A_STEP))
  return page.rows.some(row => row.signature === save.signature || row.merge === save.signature) ? 'merged in' : null
}
