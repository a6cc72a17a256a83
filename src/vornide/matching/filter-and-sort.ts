import { existsSync, lstatSync, type Stats, statSync } from 'node:fs'
import { extname, join } from 'node:path'
import { fileName, norm, queryWords } from './matches-query.ts'

/** A file or folder that was found. A folder's size is -1, and so is one that cannot be read; times are in seconds. */
export type FileSearchRow = { path: string; size: number; isDir: boolean; modified?: number; created?: number }

/** What a search can be narrowed by once its rows are known. */
export type RowBounds = {
  minSize?: number
  maxSize?: number
  /** Seconds since 1970, an age like "7d", or a date. */
  modifiedAfter?: number | string
  modifiedBefore?: number | string
  createdAfter?: number | string
  createdBefore?: number | string
  /** With or without the leading dot. */
  extensions?: string[]
}

/** What lies at these paths, without what is gone: an index knows that for a while yet. */
export function filesToRaw(paths: string[]): FileSearchRow[] {
  return paths.flatMap(path => {
    const stats = statsOf(path)
    if (stats) return rowOf(path, stats)
    return isGone(path) ? [] : { path, size: -1, isDir: false }
  })
}

function rowOf(path: string, stats: Stats): FileSearchRow {
  const isDir = stats.isDirectory()
  return {
    path,
    size: isDir ? -1 : stats.size,
    isDir,
    modified: Math.floor(stats.mtimeMs / 1000),
    created: Math.floor((stats.birthtimeMs || stats.ctimeMs) / 1000),
  }
}

/** Of the rows the folders, or those folders that hold a repository. */
export function narrowStructural(rows: FileSearchRow[], kind: string): FileSearchRow[] {
  const folders = rows.filter(row => row.isDir)
  if (kind === 'folder' || kind === 'folders') return folders
  if (kind === 'repo' || kind === 'repos')
    return folders.filter(row => ['.quarn', '.git'].some(name => existsSync(join(row.path, name))))
  return rows
}

export function applyPosixFilters(rows: FileSearchRow[], bounds: RowBounds): FileSearchRow[] {
  const { minSize, maxSize } = bounds
  const after = { modified: resolveTimeFilter(bounds.modifiedAfter), created: resolveTimeFilter(bounds.createdAfter) }
  const before = {
    modified: resolveTimeFilter(bounds.modifiedBefore),
    created: resolveTimeFilter(bounds.createdBefore),
  }
  const endings = new Set(bounds.extensions?.map(ending => ending.replace(/^\./, '').toLowerCase()))

  const sizeFits = (row: FileSearchRow) =>
    (minSize === undefined || (!row.isDir && row.size >= minSize)) &&
    (maxSize === undefined || (!row.isDir && row.size <= maxSize))
  const timeFits = (row: FileSearchRow, time: 'modified' | 'created') => {
    const at = row[time] ?? 0
    return at >= (after[time] ?? at) && at <= (before[time] ?? at)
  }
  const endingFits = (row: FileSearchRow) =>
    endings.size === 0 || row.isDir || endings.has(extname(fileName(row.path)).slice(1).toLowerCase())

  return rows.filter(row => sizeFits(row) && timeFits(row, 'modified') && timeFits(row, 'created') && endingFits(row))
}

type Order = (a: FileSearchRow, b: FileSearchRow) => number
const size: Order = (a, b) => a.size - b.size
const name: Order = (a, b) => byLetters(fileName(a.path), fileName(b.path))
const modified: Order = (a, b) => (a.modified ?? 0) - (b.modified ?? 0)
const created: Order = (a, b) => (a.created ?? 0) - (b.created ?? 0)
const reversed =
  (order: Order): Order =>
  (a, b) =>
    order(b, a)

const ORDERS: Record<string, Order> = {
  size: reversed(size),
  'size-asc': size,
  name,
  'name-desc': reversed(name),
  modified: reversed(modified),
  'modified-asc': modified,
  created: reversed(created),
  'created-asc': created,
}

/** The rows in the order asked for; a word that names none leaves them by relevance. */
export function sortRows(rows: FileSearchRow[], sortBy?: string): FileSearchRow[] {
  const order = sortBy !== undefined && Object.hasOwn(ORDERS, sortBy) ? ORDERS[sortBy] : undefined
  return order ? rows.toSorted(order) : rows
}

function statsOf(path: string): Stats | undefined {
  try {
    return statSync(path)
  } catch {
    return undefined
  }
}

function isGone(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) === undefined
  } catch {
    return false
  }
}

const SECONDS = { s: 1, m: 60, h: 3600, d: 86_400, w: 604_800, M: 2_592_000, y: 31_536_000 }
const ISO = /^\d{4}(-\d{2}(-\d{2}([T ]\d{2}:\d{2}(:\d{2}(\.\d+)?)?(Z|[+-]\d{2}:?\d{2})?)?)?)?$/i

/** A bound as callers give it, in seconds since 1970. One that is no time is no bound. */
export function resolveTimeFilter(value: unknown): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? Math.floor(value) : undefined
  return typeof value === 'string' ? parseRelativeTime(value) : undefined
}

/** Reads "7d" (an age; "m" are minutes and "M" months), a date, or seconds since 1970. */
export function parseRelativeTime(text: string, now = Date.now()): number | undefined {
  const word = text.trim()
  const age = /^(\d+)\s*([smhdwMy])$/.exec(word)
  if (age) return Math.floor(now / 1000) - Number(age[1]) * SECONDS[age[2] as keyof typeof SECONDS]
  const date = ISO.test(word) ? Date.parse(word) : Number.NaN
  if (!Number.isNaN(date)) return Math.floor(date / 1000)
  return /^-?\d+(\.\d+)?$/.test(word) ? Math.floor(Number(word)) : undefined
}

/** How well a path answers a query: the whole name first, then its beginning, short names and shallow folders. */
export function scoreMatch(path: string, query: string): number {
  const name = norm(fileName(path))
  const asked = norm(query).trim()
  const joined = asked.replace(/\s+/g, '')
  const words = queryWords(asked)
  const bare = name.replace(/(?<=.)\.[^.]*$/, '')

  let score = 0
  if (bare === asked.replace(/\s+/g, '.') || bare === joined) score += 100
  if (name.replace(/[._\-\s]/g, '').includes(joined)) score += 50
  if (words[0] !== undefined && name.replace(/[._-]/g, '').startsWith(words[0])) score += 20
  const covered = words.filter(word => name.includes(word)).reduce((sum, word) => sum + word.length, 0)
  score += Math.min(30, Math.round((30 * covered) / name.length) || 0)
  score += Math.max(0, 15 - Math.floor(name.length / 5))
  return score - Math.min(10, path.split(/[\\/]/).length)
}

/** Compares texts by their base letters: case and accents do not count. */
export const byLetters = new Intl.Collator(undefined, { sensitivity: 'base' }).compare
