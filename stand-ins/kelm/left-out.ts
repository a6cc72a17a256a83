import { type Store, sql } from '../store/database.ts'
import { fileAt } from '../store/file-lists.ts'
import { hasPiece } from '../store/pieces.ts'
import type { Copy } from './copy.ts'
import type { Output } from './output/output.ts'
import { workingFiles } from './position.ts'

/**
 * Files of the working save that are not in the folder, and do not count as deleted: the system has no such names, another
 * file has the place, as their names differ in letter case alone, or the vault has lost what they held. Each with the hash
 * of the older version that lies in its place still, which is no edit.
 */
export type LeftOut = ReadonlyMap<string, string | null>

export function leftOut(store: Store): LeftOut {
  const rows = sql<{ path: string; shows: string | null }>(store, 'select * from left_out order by path').all()
  return new Map(rows.map(({ path, shows }) => [path, shows]))
}

/** Notes which of the files just replaced could not be written. Runs within the transaction that moves the copy. */
export function noteLeftOut(copy: Copy, replaced: Iterable<string>, left: LeftOut): void {
  const { store } = copy
  const known = new Map(leftOut(store))
  const forget = sql(store, 'delete from left_out where path = ?')
  if (known.size > 0) {
    for (const path of replaced) if (known.delete(path)) forget.run(path)
    const files = workingFiles(copy)
    const isStaged = sql(store, 'select 1 from staged where path = ? and hash is not null')
    for (const [path, shows] of known) {
      const file = fileAt(store, files, path)
      if (file ? file.hash === shows : !isStaged.get(path)) forget.run(path)
    }
  }
  for (const [path, shows] of left) sql(store, 'insert or replace into left_out values (?, ?)').run(path, shows)
}

/** Names them, so that nobody takes them for lost; and those that are. */
export function tellLeftOut(out: Output, copy: Copy): void {
  const { store } = copy
  for (const path of leftOut(store).keys()) {
    const file = fileAt(store, workingFiles(copy), path)
    const isLost = file !== undefined && !hasPiece(store, file.hash)
    if (out.json) out.record('fileLeftOut', { path, isLost })
    else if (isLost) out.line(`the vault has lost what this file held: ${path}`)
    else out.line(`not in this folder, as its disk can't hold the name beside the others: ${path}`)
  }
}
