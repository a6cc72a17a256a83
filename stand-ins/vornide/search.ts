/*
 * Holds a snapshot of a folder tree and both kinds of search over it. `readFolder` has to come
 * first: listing, name search and counting then work from its entries alone, without the disk. The
 * text search takes only the paths from the snapshot and reads each file at the moment it gets to
 * it, so its rows can be newer than the sizes and times in the index.
 */
import { type Stats, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import { entriesOf } from '../../src/base/files-and-folders.ts'

/** Times are in seconds; a folder's size is that of all the files below it. */
type Entry = { path: string; name: string; size: number; isDir: boolean; modified: number; created: number }
export type FolderIndex = { entries: Entry[]; inFolder: Map<string, Entry[]>; fileCount: number }

/** Everything below a folder, as it is now. */
export function readFolder(root: string): FolderIndex {
  const entries: Entry[] = []
  const inFolder = new Map<string, Entry[]>()

  // Goes down depth first, as a folder's size is known only when all below it has been read. Files
  // of 10 and 20 bytes beside a folder holding 5 make 35.
  const read = (folder: string): number => {
    const inside = entriesOf(folder)
      .filter(entry => entry.isDirectory() || entry.isFile())
      .map(({ name }) => entryAt(join(folder, name), name))
    // The root gets its list of children here too, though it has no entry of its own.
    inFolder.set(folder, inside)
    entries.push(...inside)
    for (const entry of inside) if (entry.isDir) entry.size = read(entry.path)
    return inside.reduce((sum, entry) => sum + entry.size, 0)
  }
  read(root)
  return { entries, inFolder, fileCount: entries.filter(entry => !entry.isDir).length }
}

/**
 * Folders start at 0 and get their sum from `read`. Times are rounded down to whole seconds, so
 * 1999 ms becomes 1.
 */
function entryAt(path: string, name: string): Entry {
  const stats: Stats = statSync(path)
  const seconds = (ms: number) => Math.floor(ms / 1000)
  const times = { modified: seconds(stats.mtimeMs), created: seconds(stats.birthtimeMs) }
  return { path, name, size: stats.isDirectory() ? 0 : stats.size, isDir: stats.isDirectory(), ...times }
}

export function childrenOf(index: FolderIndex, folder: string, sortBy: unknown): Entry[] {
  // Without the slash at the end the path matches the keys that `join` made; the check of the
  // length keeps `/` from becoming empty.
  const children = index.inFolder.get(folder.length > 1 ? folder.replace(/[\\/]+$/, '') : folder) ?? []
  if (sortBy === 'size') return children.toSorted((a, b) => b.size - a.size)
  // The difference of the two flags is 1 when only `b` is a folder, which puts it first; names
  // decide among equals.
  return children.toSorted((a, b) => Number(b.isDir) - Number(a.isDir) || a.name.localeCompare(b.name))
}

/**
 * Conditions left out do not narrow the search. Sizes are in bytes and times in whole seconds, and
 * the bounds themselves are included.
 */
export type NameSearch = {
  query: string
  limit?: number
  foldersOnly?: boolean
  extensions?: string[]
  type?: string
  scope?: string[]
  minSize?: number
  maxSize?: number
  modifiedAfter?: number
  modifiedBefore?: number
  sortBy?: string
}

/** The entries whose names hold every word. */
export function searchNames(index: FolderIndex, asked: NameSearch): Entry[] {
  // The words may stand in any order and within other words: `plan 20` finds `2020-planning.txt`.
  const words = asked.query.toLowerCase().split(/\s+/)
  const { minSize = 0, maxSize = Number.POSITIVE_INFINITY, modifiedAfter = 0 } = asked
  const endings = asked.type ? [`.${asked.type}`] : asked.extensions
  // `filter` makes a new array, so the sorting below leaves the index alone. A missing
  // `modifiedBefore` compares the entry with itself, which always holds.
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
  return found.slice(0, asked.limit ?? 100)
}

/** How many files of which endings there are, below a folder if one is named. */
export function countTypes(index: FolderIndex, folder = '', skip: string[] = []): { ext: string; count: number }[] {
  const counts = new Map<string, number>()
  for (const { path, isDir } of index.entries) {
    // An empty `folder` is the beginning of every path, so all files are counted.
    if (isDir || !path.startsWith(folder) || skip.some(name => dirname(path).split('/').includes(name))) continue
    // A file without an ending is counted under the empty text.
    const ext = extname(basename(path)).toLowerCase()
    counts.set(ext, (counts.get(ext) ?? 0) + 1)
  }
  return [...counts].map(([ext, count]) => ({ ext, count })).sort((a, b) => b.count - a.count)
}

export type TextSearch = {
  query: string
  limit?: number
  caseSensitive?: boolean
  word?: boolean
  regex?: boolean
  /**
   * Each is the beginning of a path or the whole name of a file.
   */
  scope?: string[]
  progressive?: boolean
}
type Row = { path: string; line: number; text: string }
type Found = { queryTimeMs: number; results: Row[] }

/**
 * The least number of new rows worth telling; a part can hold more, as rows are told only after a
 * whole file.
 */
const ROWS_IN_A_PART = 20

/** Looks through the files for lines that hold a text. Told rows early, and stopped by a newer search. */
export async function searchTexts(
  index: FolderIndex,
  asked: TextSearch,
  isReplaced: () => boolean,
  tellPart: (part: Found) => void,
): Promise<Record<string, unknown>> {
  const begun = performance.now()
  const now = (results: Row[]) => ({ queryTimeMs: Math.round(performance.now() - begun), results })
  const pattern = patternOf(asked)
  const files = index.entries.filter(entry => !entry.isDir && inScope(entry.path, asked.scope))
  const rows: Row[] = []
  // How many of `rows` have been handed out. Each part starts there, so no row is told twice in
  // parts.
  let told = 0
  let matched = 0
  for (const { path } of files) {
    if (isReplaced()) return { skipped: true }
    const text = await readFile(path, 'utf8').catch(() => '')
    const lines = text
      .split('\n')
      .flatMap((line, at) => (pattern.test(line) ? [{ path, line: at + 1, text: line }] : []))
    if (lines.length > 0) matched++
    rows.push(...lines)
    // Stops before a part is told, as the answer below brings these rows anyway.
    if (rows.length >= (asked.limit ?? 200)) break
    if (asked.progressive && rows.length - told >= ROWS_IN_A_PART) {
      tellPart(now(rows.slice(told)))
      told = rows.length
    }
  }
  // `totalCandidates` counts the files in scope, also those that were not reached because the
  // limit ended the search.
  return { ...now(rows.slice(0, asked.limit ?? 200)), totalCandidates: files.length, totalVerified: matched }
}

function patternOf({ query, regex, word, caseSensitive }: TextSearch): RegExp {
  // Unless a regular expression is asked for, signs with a meaning are escaped: `a.b` then finds
  // `a.b` and not `axb`.
  const text = regex ? query : query.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  return new RegExp(word ? `\\b(?:${text})\\b` : text, caseSensitive ? '' : 'i')
}

const inScope = (path: string, scope?: string[]) =>
  !scope || scope.some(folder => path.startsWith(folder) || basename(path) === folder)
