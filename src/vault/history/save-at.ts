/*
 * Looks up one save as a history row. An id is sought first in the history lists held in memory,
 * then by a one-row read whose result gets its tags; a number goes through a one-row history page.
 * Both ways check that the row found is the one asked for, and give null otherwise.
 */
import { resolve } from 'node:path'
import { isHash } from '../../base/ids.ts'
import { historyMemo } from '../engine/copy-memos.ts'
import { historyPageQuiet } from './history-page.ts'
import { readSaves, readSavesHereFirst } from './read-saves.ts'
import { withRowLayer } from './row-layers.ts'
import type { SaveRow } from './save-row.ts'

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

/**
 * Indexes by id, built once for each list of rows. The weak key lets an index go with its list,
 * and a new array gets a new index.
 */
const byId = new WeakMap<SaveRow[], Map<string, SaveRow>>()

/** A save of the copy's history lists that this process remembers. */
export function memoisedSave(root: string, id: string): SaveRow | undefined {
  // The closing bar keeps the keys of /a/site2 from matching the copy /a/site.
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

async function saveByNumber(root: string, number: number): Promise<SaveRow | null> {
  // A failed page read counts as no row, so the caller gets null and no exception.
  const row = await historyPageQuiet(root, number, 1).then(
    page => page.rows.find(row => !row.side),
    () => undefined,
  )
  return row?.version === number ? row : null
}
