import { join } from 'node:path'
import { fileSize } from '../../../base/file-size.ts'
import { entriesOf } from '../../../base/folder-entries.ts'

/** What the files under a folder weigh; what cannot be read is left out. */
export function dirBytes(folder: string): number {
  return entriesOf(folder).reduce((sum, entry) => {
    const path = join(folder, entry.name)
    return sum + (entry.isDirectory() ? dirBytes(path) : entry.isFile() ? fileSize(path) : 0)
  }, 0)
}
