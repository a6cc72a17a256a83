import { existsSync } from 'node:fs'
import { readFields } from '../../base/json-file.ts'
import { asFields } from '../../base/json-of.ts'
import { pathKey } from '../../install/path-key.ts'
import { cacheFile, writeCache } from './cache-file.ts'
import type { SaveRow } from './save-row.ts'

/** Most rows kept per branch; also the window of a whole history. */
export const HISTORY_MOST = 20_000

/** The cap of an entry that says none. */
const BRANCH_CAP = 5000

/** A row without what depends on the list it stood in. */
type KeptRow = Omit<SaveRow, 'parents' | 'current'>

/** A branch's rows, newest first, as they were when `tip` was its newest save. */
type CachedBranch = { tip: string; rows: KeptRow[]; cap: number }
export type HistoryCache = Map<string, CachedBranch>

const historyCacheMemo = new Map<string, HistoryCache>()

/** The rows kept of a copy's branches. Every read of the copy in this process shares them. */
export function historyCacheLoad(root: string): HistoryCache {
  const file = historyCacheFile(root)
  let cache = historyCacheMemo.get(file)
  if (!cache) historyCacheMemo.set(file, (cache = readCache(file)))
  return cache
}

/** Writes the cache without the branches that are no longer listed. */
export function historyCacheSave(root: string, cache: HistoryCache, branches: string[]): void {
  const listed = new Set(branches)
  for (const name of cache.keys()) if (!listed.has(name)) cache.delete(name)
  writeCache(historyCacheFile(root), { branches: Object.fromEntries(cache) })
}

/** Drops what this process holds of a copy's rows, which may be tens of megabytes. The file stays. */
export function forgetHistoryCache(root: string): void {
  historyCacheMemo.delete(historyCacheFile(root))
}

export function historyCacheKnown(root: string): boolean {
  const file = historyCacheFile(root)
  return (historyCacheMemo.get(file)?.size ?? 0) > 0 || existsSync(file)
}

export function historyCacheFile(root: string): string {
  return cacheFile('history', pathKey(root), '.json')
}

/** Whether the entry holds every save of its branch. */
export function isWholeBranch(entry: CachedBranch): boolean {
  return entry.rows.length < entry.cap
}

export function keptRows(rows: SaveRow[]): KeptRow[] {
  return rows.slice(0, HISTORY_MOST).map(({ parents: _, current: __, ...kept }) => kept)
}

function readCache(file: string): HistoryCache {
  const branches = asFields(readFields(file).branches) as Record<string, Partial<CachedBranch> | null>
  const entries = Object.entries(branches).filter(([, entry]) => Array.isArray(entry?.rows))
  return new Map(entries.map(([name, entry]) => [name, { cap: BRANCH_CAP, tip: '', ...entry } as CachedBranch]))
}

export function resetForTests(): void {
  historyCacheMemo.clear()
}
