import { type Dirent, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileSize } from '../../../base/file-size.ts'

/** What the files under a folder weigh; what cannot be read is left out. */
export function dirBytes(folder: string): number {
  let entries: Dirent[] = []
  try {
    entries = readdirSync(folder, { withFileTypes: true })
  } catch {
    return 0
  }
  return entries.reduce((sum, entry) => {
    const path = join(folder, entry.name)
    return sum + (entry.isDirectory() ? dirBytes(path) : entry.isFile() ? fileSize(path) : 0)
  }, 0)
}
