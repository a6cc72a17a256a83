import type { FileSearchRow } from './matching/filter-and-sort.ts'
import { resolveTimeFilter } from './matching/filter-and-sort.ts'
import { normalizeScopeParam } from './matching/where-to-search.ts'
import type { FileSearchQuery } from './search-posix.ts'

/** What the search service's client gives once it starts. Programs without the client search, too. */
type VornideHooks = {
  send(request: { cmd: string; [field: string]: unknown }): Promise<Record<string, unknown>>
  isReady(): boolean
  /** The client's start while it is under way. */
  getStartPromise(): Promise<unknown> | undefined
}

let hooks: VornideHooks | undefined

export function setVornideHooks(given: VornideHooks): void {
  hooks = given
}

/** Waits for the service while its client starts. */
export async function vornideStarted(): Promise<void> {
  if (!isVornideReady()) await hooks?.getStartPromise()
}

export function isVornideReady(): boolean {
  return hooks?.isReady() ?? false
}

/** The rows of a search; `engineMs` is the time that the service itself needed. */
export type FoundRows = FileSearchRow[] & { engineMs?: number }

/** Asks the search service for files by name. */
export async function vornideSearch(asked: FileSearchQuery): Promise<FoundRows> {
  if (!hooks) throw new Error('Vornide not available')
  const begun = performance.now()
  const answer = await hooks.send(searchRequest(asked))
  const answered = performance.now()
  if (answer.skipped) return []
  if (answer.error) throw new Error(String(answer.error))

  const results = Array.isArray(answer.results) ? (answer.results as Partial<FileSearchRow>[]) : []
  const rows: FoundRows = results.map(row => ({
    path: String(row.path),
    size: row.isDir ? -1 : row.size || 0,
    isDir: row.isDir ?? false,
    ...(row.modified ? { modified: row.modified } : {}),
    ...(row.created ? { created: row.created } : {}),
  }))
  const nanoseconds = typeof answer._searchNs === 'number' ? answer._searchNs : undefined
  const own = nanoseconds === undefined ? '?' : `${(nanoseconds / 1000).toFixed(1)}us`
  const [pipe, map] = [answered - begun, performance.now() - answered].map(ms => ms.toFixed(1))
  console.debug(`[vornideSearch] pipe: ${pipe}ms, map: ${map}ms, native_search: ${own}`)
  if (nanoseconds !== undefined) rows.engineMs = nanoseconds / 1_000_000
  return rows
}

/** The request as the service takes it: only what is set. */
function searchRequest(asked: FileSearchQuery): { cmd: string; [field: string]: unknown } {
  const fields = {
    type: asked.type || undefined,
    limit: asked.limit || undefined,
    foldersOnly: asked.foldersOnly || undefined,
    scope: normalizeScopeParam(asked.scope),
    excludeScope: normalizeScopeParam(asked.excludeScope),
    anyOf: asked.anyOf?.length ? asked.anyOf : undefined,
    minSize: asked.minSize,
    maxSize: asked.maxSize,
    modifiedAfter: resolveTimeFilter(asked.modifiedAfter),
    modifiedBefore: resolveTimeFilter(asked.modifiedBefore),
    createdAfter: resolveTimeFilter(asked.createdAfter),
    createdBefore: resolveTimeFilter(asked.createdBefore),
    excludeHidden: asked.excludeHidden,
    excludeSystem: asked.excludeSystem,
    sortBy: asked.sortBy || undefined,
    extensions: asked.extensions?.length ? asked.extensions.map(end => `.${end.replace(/^\./, '')}`) : undefined,
  }
  const set = Object.entries(fields).filter(([, value]) => value !== undefined)
  return { cmd: 'search', query: asked.query, ...Object.fromEntries(set) }
}
