import { type Store, sql } from '../store/database.ts'
import { fileAt } from '../store/file-lists.ts'
import type { Copy } from './copy.ts'
import type { Output } from './output/output.ts'
import { workingFiles } from './position.ts'

/**
 * Files of the working save that this disk cannot hold: the system has no such names, or another file has the place, as
 * their names differ in letter case alone. They are not in the folder, and do not count as deleted.
 */
export function leftOut(store: Store): Set<string> {
  const rows = sql<{ path: string }>(store, 'select path from left_out order by path').all()
  return new Set(rows.map(row => row.path))
}

/** Notes which of the files just replaced could not be written. Runs within the transaction that moves the copy. */
export function noteLeftOut(copy: Copy, replaced: Iterable<string>, left: readonly string[]): void {
  const { store } = copy
  const known = leftOut(store)
  const forget = sql(store, 'delete from left_out where path = ?')
  if (known.size > 0) {
    for (const path of replaced) if (known.delete(path)) forget.run(path)
    const files = workingFiles(copy)
    const isStaged = sql(store, 'select 1 from staged where path = ? and hash is not null')
    for (const path of known) if (!fileAt(store, files, path) && !isStaged.get(path)) forget.run(path)
  }
  for (const path of left) sql(store, 'insert or ignore into left_out values (?)').run(path)
}

/** Names them, so that nobody takes them for lost. */
export function tellLeftOut(out: Output, { store }: Copy): void {
  for (const path of leftOut(store)) {
    if (out.json) out.record('fileLeftOut', { path })
    else out.line(`not in this folder, as its disk can't hold the name beside the others: ${path}`)
  }
}
