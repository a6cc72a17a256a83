/*
 * Reads a folder tree into memory once and answers questions about names, sizes and endings from
 * that snapshot. `readFolder` builds a flat list for searching and counting, and a map from each
 * folder to its children for listing. Both hold the same entry objects. Later changes on the disk
 * show only after the folder is read again.
 */
import { type Stats, statSync } from 'node:fs'
import { basename, dirname, extname, join } from 'node:path'
import { entriesOf } from '../../src/base/folder-entries.ts'

/** Times are in seconds; a folder's size is that of all the files below it. */
type Entry = { path: string; name: string; size: number; isDir: boolean; modified: number; created: number }
export type FolderIndex = { entries: Entry[]; inFolder: Map<string, Entry[]>; fileCount: number }

/** Everything below a folder, as it is now. */
export function readFolder(root: string): FolderIndex {
  const entries: Entry[] = []
  const inFolder = new Map<string, Entry[]>()

  // Answers the size of the folder, which its caller writes into the folder's entry. Since list
  // and map share that entry, both see the sum; copying entries here would leave folders at 0 in
  // one of them.
  const read = (folder: string): number => {
    const inside = entriesOf(folder)
      .filter(entry => entry.isDirectory() || entry.isFile())
      .map(({ name }) => entryAt(join(folder, name), name))
    inFolder.set(folder, inside)
    entries.push(...inside)
    for (const entry of inside) if (entry.isDir) entry.size = read(entry.path)
    return inside.reduce((sum, entry) => sum + entry.size, 0)
  }
  read(root)
  return { entries, inFolder, fileCount: entries.filter(entry => !entry.isDir).length }
}

function entryAt(path: string, name: string): Entry {
  const stats: Stats = statSync(path)
  const seconds = (ms: number) => Math.floor(ms / 1000)
  const times = { modified: seconds(stats.mtimeMs), created: seconds(stats.birthtimeMs) }
  return { path, name, size: stats.isDirectory() ? 0 : stats.size, isDir: stats.isDirectory(), ...times }
}

export function childrenOf(index: FolderIndex, folder: string, sortBy: unknown): Entry[] {
  // Keys have no slash at their end, so `/data/` is looked up as `/data`, while `/` alone stays.
  // An unknown folder gives an empty list.
  const children = index.inFolder.get(folder.length > 1 ? folder.replace(/[\\/]+$/, '') : folder) ?? []
  if (sortBy === 'size') return children.toSorted((a, b) => b.size - a.size)
  // Folders come first, then names in order. `toSorted` copies, so the index keeps its own order.
  return children.toSorted((a, b) => Number(b.isDir) - Number(a.isDir) || a.name.localeCompare(b.name))
}

export type NameSearch = {
  query: string
  limit?: number
  foldersOnly?: boolean
  extensions?: string[]
  type?: string
  /**
   * Names of folders, matched whole anywhere above the entry: `docs` finds `/a/docs/b.txt`, but
   * `doc` does not.
   */
  scope?: string[]
  minSize?: number
  maxSize?: number
  modifiedAfter?: number
  modifiedBefore?: number
  sortBy?: string
}

/** The entries whose names hold every word. */
export function searchNames(index: FolderIndex, asked: NameSearch): Entry[] {
  // An empty query becomes one empty word, which every name holds, so the other conditions alone
  // decide.
  const words = asked.query.toLowerCase().split(/\s+/)
  const { minSize = 0, maxSize = Number.POSITIVE_INFINITY, modifiedAfter = 0 } = asked
  // `type` comes without the dot and wins over `extensions`, which need theirs. Both must be in
  // lower case, as the entry's ending is lowered before the comparison.
  const endings = asked.type ? [`.${asked.type}`] : asked.extensions
  const found = index.entries.filter(
    entry =>
      words.every(word => entry.name.toLowerCase().includes(word)) &&
      (!asked.foldersOnly || entry.isDir) &&
      (!endings || endings.includes(extname(entry.name).toLowerCase())) &&
      (!asked.scope || asked.scope.some(scope => `${dirname(entry.path)}/`.includes(`/${scope}/`))) &&
      entry.size >= minSize &&
      entry.size <= maxSize &&
      entry.modified >= modifiedAfter &&
      entry.modified <= (asked.modifiedBefore ?? entry.modified),
  )
  if (asked.sortBy === 'modified') found.sort((a, b) => b.modified - a.modified)
  if (asked.sortBy === 'size') found.sort((a, b) => b.size - a.size)
  // Cut only after sorting, so that the limit keeps the newest or largest.
  return found.slice(0, asked.limit ?? 100)
}

/** How many files of which endings there are, below a folder if one is named. */
export function countTypes(index: FolderIndex, folder = '', skip: string[] = []): { ext: string; count: number }[] {
  const counts = new Map<string, number>()
  for (const { path, isDir } of index.entries) {
    // `skip` is compared with the folders above a file, not with the file's own name.
    if (isDir || !path.startsWith(folder) || skip.some(name => dirname(path).split('/').includes(name))) continue
    const ext = extname(basename(path)).toLowerCase()
    counts.set(ext, (counts.get(ext) ?? 0) + 1)
  }
  return [...counts].map(([ext, count]) => ({ ext, count })).sort((a, b) => b.count - a.count)
}
