import { join } from 'node:path'
import { fileSize } from '../../base/file-size.ts'
import { entriesOf } from '../../base/folder-entries.ts'

type ListedFile = { name: string; isDir: boolean; size: number }

const MOST = 500
const OWN = new Set(['.quarn', '.quarnignore', '.velloran.json'])

/** The direct entries of a project's folder, folders first, then by name. */
export function listFiles(path: string): ListedFile[] {
  return entriesOf(path)
    .filter(entry => !OWN.has(entry.name))
    .sort((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || a.name.localeCompare(b.name))
    .slice(0, MOST)
    .map(entry => ({
      name: entry.name,
      isDir: entry.isDirectory(),
      size: entry.isFile() ? fileSize(join(path, entry.name)) : 0,
    }))
}
