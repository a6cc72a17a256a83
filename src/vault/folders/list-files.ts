import { type Dirent, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'

type ListedFile = { name: string; isDir: boolean; size: number }

const MOST = 500
const OWN = new Set(['.quarn', '.quarnignore', '.velloran.json'])

/** The direct entries of a project's folder, folders first, then by name. */
export function listFiles(path: string): ListedFile[] {
  try {
    return readdirSync(path, { withFileTypes: true })
      .filter(entry => !OWN.has(entry.name))
      .sort((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || a.name.localeCompare(b.name))
      .slice(0, MOST)
      .map(entry => ({ name: entry.name, isDir: entry.isDirectory(), size: sizeOf(path, entry) }))
  } catch {
    return []
  }
}

function sizeOf(folder: string, entry: Dirent): number {
  return entry.isFile() ? (statSync(join(folder, entry.name), { throwIfNoEntry: false })?.size ?? 0) : 0
}
