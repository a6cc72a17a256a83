import { historyPageQuiet } from './history-page.ts'
import { readPosition, topNumber } from './position.ts'
import { saveAt } from './save-at.ts'
import { leadsTo } from './saves-apart.ts'

/**
 * Whether a save led to the copy's newest one, on its line or through a merge. The save's own record does not tell: an
 * engine that only read of it on the vault has that too.
 */
export async function ledHere(root: string, id: string): Promise<boolean> {
  const save = await saveAt(root, id, { localOnly: true })
  const position = save && (await readPosition(root))
  if (!save || !position) return false
  // Far back on the copy's own line a number finds it at once.
  if (save.version <= topNumber(position)) {
    const [there] = (await historyPageQuiet(root, save.version, 1)).rows.filter(row => !row.side)
    if (there?.signature === save.signature) return true
  }
  return leadsTo(root, save.signature, position.tip)
}
