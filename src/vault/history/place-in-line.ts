import { historyPageQuiet } from './history-page.ts'
import { readPosition, topNumber } from './position.ts'
import { saveAt } from './save-at.ts'

const MOST_ROWS = 5000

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
  // Too far back to look through all that came after it, only its own place on the line tells.
  const page =
    above < MOST_ROWS ? await historyPageQuiet(copy, null, above + 1) : await historyPageQuiet(copy, save.version, 1)
  const row = page.rows.find(row => row.signature === save.signature || row.merge === save.signature)
  if (!row) return null
  return row.signature === save.signature && !row.side ? save.version : 'merged in'
}
