import { basename, resolve } from 'node:path'
import { isHash } from '../../base/ids.ts'
import { timeAsked } from '../../base/times.ts'
import { historyMemo } from '../engine/copy-memos.ts'
import { unreadHistory } from './here-else-on-vault.ts'
import { historyPageQuiet, saveAtTime } from './history.ts'
import { branchGraph } from './read-branches.ts'
import { canAskVault, readSaves, readSavesHereFirst } from './read-saves.ts'
import { withRowLayer } from './row-layers.ts'
import type { SaveRow } from './save-row.ts'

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

export const BAD_SAVE_ID = 'bad version id'

/** Said where there is no such save. */
export function noSaveWords(root: string, named: string | number): string {
  return `no save ${named} in ${basename(root)}`
}

/** Whether a text can name a save by its id: 6 to 64 digits of it, in lower case. */
export function isSaveIdText(text: unknown): text is string {
  return typeof text === 'string' && /^[0-9a-f]{6,64}$/.test(text)
}

/** One save, named by its 64-digit id or its number, or null. `localOnly` asks this copy and never the vault. */
export async function saveAt(
  root: string,
  save: string | number,
  options: { localOnly?: boolean } = {},
): Promise<SaveRow | null> {
  if (typeof save === 'number') return Number.isInteger(save) && save > 0 ? saveByNumber(root, save) : null
  const id = save.toLowerCase()
  if (!isHash(id)) return null
  const known = memoisedSave(root, id)
  if (known) return known
  const asked = { count: 1, revision: id }
  const read = options.localOnly ? readSaves(root, asked, { offline: true }) : readSavesHereFirst(root, asked)
  const [row] = (await read).rows
  if (row?.signature !== id) return null
  return (await withRowLayer('tags', root, [row]))[0] ?? null
}

async function saveByNumber(root: string, number: number): Promise<SaveRow | null> {
  const row = await historyPageQuiet(root, number, 1).then(
    page => page.rows.find(row => !row.side),
    () => undefined,
  )
  return row?.version === number ? row : null
}

const byId = new WeakMap<SaveRow[], Map<string, SaveRow>>()

/** A save of the copy's history lists that this process remembers. */
export function memoisedSave(root: string, id: string): SaveRow | undefined {
  const own = `${resolve(root)}|`
  for (const [key, { rows }] of historyMemo) {
    if (!key.startsWith(own)) continue
    let index = byId.get(rows)
    if (!index) byId.set(rows, (index = new Map(rows.map(row => [row.signature, row]))))
    const row = index.get(id)
    if (row) return row
  }
  return undefined
}
