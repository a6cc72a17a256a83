import { type Store, sql } from '../../store/database.ts'
import { isFresh } from '../../store/fresh.ts'
import type { FileLook } from './file-looks.ts'

/**
 * What the files of a folder held when they were last read, by name, so that an unchanged file is not read again. A
 * record counts while the size and both times are the same.
 */
export type SeenFolder = Map<string, SeenFile>
type SeenFile = [name: string, size: number, modified: number, changed: number, hash: string]

/** The last record of very many files: this process mostly asks for the same one again, and to take it apart takes long. */
let atHand: { text: string; files: SeenFolder } | undefined
const MANY = 5000

export function seenFolder(store: Store, folder: string): SeenFolder {
  const text = sql<{ files: string }>(store, 'select files from seen where folder = ?').get(folder)?.files
  if (text !== undefined && text === atHand?.text) return new Map(atHand.files)
  try {
    const files = text === undefined ? [] : (JSON.parse(text) as SeenFile[])
    return keptAtHand(text, new Map(files.map(file => [file[0], file])))
  } catch {
    // The disk has damaged the record: the folder's files are read anew.
    return new Map()
  }
}

export function keepSeen(store: Store, folder: string, seen: SeenFolder): void {
  if (seen.size === 0) {
    sql(store, 'delete from seen where folder = ?').run(folder)
    return
  }
  const text = JSON.stringify([...seen.values()])
  sql(store, 'insert or replace into seen values (?, ?)').run(folder, text)
  keptAtHand(text, seen)
}

function keptAtHand(text: string | undefined, files: SeenFolder): SeenFolder {
  if (text !== undefined && files.size > MANY) atHand = { text, files: new Map(files) }
  return files
}

export function isAsSeen(stats: FileLook, seen: SeenFile): boolean {
  return seen[1] === stats.size && seen[2] === stats.mtimeMs && seen[3] === stats.ctimeMs
}

/** The record of a file just read; none for one so fresh that a change after the read could go unseen. */
export function seenNow(name: string, stats: FileLook, hash: string): SeenFile | undefined {
  if (isFresh(stats)) return undefined
  return [name, stats.size, stats.mtimeMs, stats.ctimeMs, hash]
}
