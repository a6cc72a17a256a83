import { isHash } from '../../base/ids.ts'
import { readSaves } from './read-saves.ts'
import { saveAt } from './save-at.ts'
import { unreadHistory } from './unread-history.ts'

/**
 * The 64-digit id of a save as a person names it: a number, the first digits of its id or the whole id. Null when there
 * is no such save; throws when the history can't be read, which would look the same.
 */
export async function saveSignature(root: string, named: string): Promise<string | null> {
  const name = named.trim().toLowerCase()
  if (isHash(name)) return name
  if (/^\d+$/.test(name)) {
    const save = await saveAt(root, Number(name), { localOnly: true })
    if (save) return save.signature.toLowerCase()
  } else if (!/^[0-9a-f]{6,63}$/.test(name)) return null
  for (const offline of [true, false]) {
    const { rows } = await readSaves(root, { count: 1, revision: name }, { offline })
    if (rows[0]) return rows[0].signature.toLowerCase()
  }
  const unread = await unreadHistory(root)
  if (unread) throw new Error(unread)
  return null
}
