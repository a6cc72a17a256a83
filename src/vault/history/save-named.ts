import { isHash } from '../../base/ids.ts'
import { timeAsked } from '../../base/time-asked.ts'
import { branchGraph } from './branches/branch-list.ts'
import { canAskVault, readSaves } from './read-saves.ts'
import { saveAt } from './save-at.ts'
import { saveAtTime } from './save-at-time.ts'
import { unreadHistory } from './unread-history.ts'

/**
 * The id of the save that somebody means by its number or id, by the name of a branch, whose newest it is, or by a time
 * at which the project stood so. Null when there is none.
 */
export async function saveNamed(root: string, text: string): Promise<string | null> {
  const save = await saveSignature(root, text.replace(/^#/, ''))
  if (save) return save
  const time = timeAsked(text)
  if (time !== null) return (await saveAtTime(root, time))?.signature ?? null
  return newestOf(root, text.trim())
}

/** Somebody's branch may have newer saves on the vault, or be only there. */
async function newestOf(root: string, branch: string): Promise<string | null> {
  const asked = { count: 1, branch }
  const online = (await canAskVault(root)) ? await readSaves(root, asked, { offline: false }) : null
  return online?.rows[0]?.signature ?? (await branchGraph(root)).get(branch)?.latest ?? null
}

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
