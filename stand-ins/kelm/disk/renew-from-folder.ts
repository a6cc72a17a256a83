import { join } from 'node:path'
import { atomically, sql } from '../../store/database.ts'
import { filesBelow } from '../../store/file-lists.ts'
import { forgetPiece, keepFile } from '../../store/pieces.ts'
import { dropDamaged, slicesOf } from '../../store/slices.ts'
import type { Copy } from '../copy.ts'
import { workingFiles } from '../position.ts'
import { hashOnDisk } from './disk-files.ts'
import { seenFolder } from './seen.ts'

/** Takes content that the store has damaged from a working file that still holds it. Answers whether there is one. */
export function renewFromFolder(copy: Copy, hash: string): boolean {
  const { store } = copy
  for (const [path, size] of likelyPlaces(copy, hash)) {
    if (hashOnDisk(copy, path) !== hash) continue
    return atomically(store, () => {
      dropDamaged(store, slicesOf(store, hash))
      forgetPiece(store, hash)
      return keepFile(store, join(copy.folder, path), size).hash === hash
    })
  }
  return false
}

/** Where content was seen last, and where it was saved: a file that was saved at once after its change is not noted as seen. */
function* likelyPlaces(copy: Copy, hash: string): Generator<[path: string, size: number]> {
  const { store } = copy
  const folders = sql<{ folder: string }>(store, 'select folder from seen where instr(files, ?) > 0').all(hash)
  for (const { folder } of folders) {
    for (const [name, size, , , held] of seenFolder(store, folder).values())
      if (held === hash) yield [folder === '' ? name : `${folder}/${name}`, size]
  }
  for (const [path, file] of filesBelow(store, workingFiles(copy))) if (file.hash === hash) yield [path, file.size]
}
