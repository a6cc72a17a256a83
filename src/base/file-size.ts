import { statSync } from 'node:fs'
import { join } from 'node:path'
import { entriesOf } from './folder-entries.ts'

/** Nothing for a file that cannot be examined, such as one deleted meanwhile. */
export function fileSize(path: string): number {
  try {
    return statSync(path).size
  } catch {
    return 0
  }
}

/** What the files under a folder weigh; what cannot be read is left out. */
export function dirBytes(folder: string): number {
  return entriesOf(folder).reduce((sum, entry) => {
    const path = join(folder, entry.name)
    return sum + (entry.isDirectory() ? dirBytes(path) : entry.isFile() ? fileSize(path) : 0)
  }, 0)
}
