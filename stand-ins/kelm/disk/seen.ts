import { type Store, sql } from '../../store/database.ts'
import { isFresh } from '../../store/fresh.ts'
import type { FileLook } from './file-looks.ts'

/**
 * What the files of a folder held when they were last read, by name, so that an unchanged file is not read again. A
 * record counts while the size and both times are the same.
 */
export type SeenFolder = Map<string, SeenFile>
type SeenFile = [name: string, size: number, modified: number, changed: number, hash: string]

export function seenFolder(store: Store, folder: string): SeenFolder {
  const row = sql<{ files: string }>(store, 'select files from seen where folder = ?').get(folder)
  try {
    return new Map(row && (JSON.parse(row.files) as SeenFile[]).map(file => [file[0], file]))
  } catch {
    // The disk has damaged the record: the folder's files are read anew.
    return new Map()
  }
}

export function keepSeen(store: Store, folder: string, seen: SeenFolder): void {
  if (seen.size > 0)
    sql(store, 'insert or replace into seen values (?, ?)').run(folder, JSON.stringify([...seen.values()]))
  else sql(store, 'delete from seen where folder = ?').run(folder)
}

export function isAsSeen(stats: FileLook, seen: SeenFile): boolean {
  return seen[1] === stats.size && seen[2] === stats.mtimeMs && seen[3] === stats.ctimeMs
}

/** The record of a file just read; none for one so fresh that a change after the read could go unseen. */
export function seenNow(name: string, stats: FileLook, hash: string): SeenFile | undefined {
  if (isFresh(stats)) return undefined
  return [name, stats.size, stats.mtimeMs, stats.ctimeMs, hash]
}
