import { join } from 'node:path'
import { atomically, sql } from '../store/database.ts'
import { dropPiece, keepFile } from '../store/pieces.ts'
import type { Copy } from './copy.ts'
import { hashOnDisk } from './disk-files.ts'
import { seenFolder } from './seen.ts'

/** Takes content that the store has damaged from a working file that still holds it. Answers whether there is one. */
export function renewFromFolder(copy: Copy, hash: string): boolean {
  const { store } = copy
  for (const { folder } of sql<{ folder: string }>(store, 'select folder from seen where instr(files, ?) > 0').all(
    hash,
  )) {
    for (const [name, size, , , held] of seenFolder(store, folder).values()) {
      const path = folder === '' ? name : `${folder}/${name}`
      if (held !== hash || hashOnDisk(copy, path) !== hash) continue
      return atomically(store, () => {
        dropPiece(store, hash)
        return keepFile(store, join(copy.folder, path), size).hash === hash
      })
    }
  }
  return false
}
