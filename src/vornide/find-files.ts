import { homedir } from 'node:os'
import { isAbsolute } from 'node:path'
import { recordsWith } from '../base/json-of.ts'
import { inSteps, pause } from '../base/pause.ts'
import { GIB, KIB, MIB } from '../base/sizes.ts'
import { localTime } from '../base/times.ts'
import { currentAccess, liveGate, type SearchReadFilter, sayList, withheldLabels } from './macos-access.ts'
import { hasExtensionOf, isStructuralType } from './matching/file-types.ts'
import {
  applyPosixFilters,
  type FileSearchRow,
  filesToRaw,
  narrowStructural,
  type RowBounds,
  resolveTimeFilter,
  scoreMatch,
  sortRows,
} from './matching/filter-and-sort.ts'
import { lookupWords, matchesAllQueryWords } from './matching/matches-query.ts'
import { isInScope, isSkipped, normalizeScopeParam } from './matching/where-to-search.ts'
import { findFilesRawLinux, lacksIndex, NO_INDEX_HINT } from './platform-tools/linux-search.ts'
import { findFilesRawMacOS } from './platform-tools/macos-search.ts'
import type { Wanted } from './platform-tools/tool-lines.ts'
import { findFilesRawWindows } from './platform-tools/windows-search.ts'

export type FileSearchQuery = RowBounds & {
  query: string
  /** A kind of files, an ending, or "folder" and "repo". */
  type?: string
  limit?: number
  foldersOnly?: boolean
  scope?: string | string[]
  excludeScope?: string | string[]
  sortBy?: string
  /** Only the search service knows these. */
  anyOf?: string[]
  excludeHidden?: boolean
  excludeSystem?: boolean
}

/** The rows of a search; `engineMs` is the time that the service itself needed. */
type FoundRows = FileSearchRow[] & { engineMs?: number }

/** Files by name for whoever types; what the filters say goes before the rest. */
export async function quickSearch(
  query: string,
  type?: string,
  limit?: number,
  foldersOnly?: boolean,
  scope?: FileSearchQuery['scope'],
  excludeScope?: FileSearchQuery['scope'],
  filters: Partial<FileSearchQuery> = {},
): Promise<FoundRows> {
  const begun = performance.now()
  const narrowed = `type=${type} limit=${limit} foldersOnly=${foldersOnly} scope=${JSON.stringify(scope)}`
  const further = `excludeScope=${JSON.stringify(excludeScope)} filters=${JSON.stringify(filters)}`
  console.debug(`[QuickSearch] query="${query}" ${narrowed} ${further}`)
  const asked = { query, type, limit: limit || 20, foldersOnly, scope, excludeScope, ...filters }
  const ready = performance.now()
  const rows = await findFilesOSRaw(asked)
  const [require, search, total] = [ready - begun, performance.now() - ready, performance.now() - begun]
  const times = `require: ${require.toFixed(1)}ms, search: ${search.toFixed(1)}ms, total: ${total.toFixed(1)}ms`
  console.debug(`[QuickSearch] returned ${rows.length} results, ${times}`)
  return rows
}

/** Finds files by name on this computer: with the search service where Windows has it, else with the platform's tools. */
export async function findFilesOSRaw(asked: FileSearchQuery, platform = process.platform): Promise<FoundRows> {
  if (!(await hasService(platform))) return (await searchPosix(asked)).rows
  const limit = asked.limit || 20
  try {
    return await vornideSearch({ ...asked, limit })
  } catch (error) {
    const what = `(${asked.query.slice(0, 60)}, ${asked.type}, ${limit})`
    console.log(`[Vornide] findFilesOSRaw: vornideSearch failed: ${(error as Error).message} ${what}`)
    return []
  }
}

/** Whether the search service answers; while its client starts, that is waited for. */
async function hasService(platform: NodeJS.Platform): Promise<boolean> {
  if (platform !== 'win32') return false
  if (!hooks?.isReady()) await hooks?.getStartPromise()
  return hooks?.isReady() ?? false
}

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

/** Asks the search service for files by name. */
async function vornideSearch(asked: FileSearchQuery): Promise<FoundRows> {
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

/** The files of a name that changed last, newest first; times are in seconds. None on any failure. */
export async function vornideFindRecent(query: string, limit = 20): Promise<{ path: string; modified: number }[]> {
  try {
    const answer = await hooks?.send({ cmd: 'search', query, limit, sortBy: 'modified' })
    const rows = recordsWith<{ path: string; modified: number }>(answer?.results ?? answer?.files, 'path')
    return rows.map(({ path, modified }) => ({ path, modified }))
  } catch {
    return []
  }
}

type Finder = (wanted: Wanted, type?: string) => Promise<string[]>

/** Searches with the platform's own tools. They are asked for more than is wanted, since much of it falls away here. */
export async function searchPosix(
  asked: FileSearchQuery,
  filter: SearchReadFilter = liveGate(),
  find: Finder = findFilesRawPlatform,
): Promise<{ rows: FileSearchRow[]; withheld: string[] }> {
  const { query, scope, excludeScope, sortBy } = asked
  const limit = asked.limit || 20
  const type = asked.type?.toLowerCase()
  const kind = type && isStructuralType(type) ? type : asked.foldersOnly ? 'folder' : undefined
  const filtered = BOUNDS.some(bound => asked[bound] !== undefined) || !!asked.extensions?.length
  const sorted = sortBy !== undefined && sortBy !== 'relevance'
  // Of what only the files themselves tell, those with the best names may have nothing.
  const most = kind || filtered || sorted ? PATHS_MOST : 3 * limit * (type || scope || excludeScope ? 10 : 3)

  const without = normalizeScopeParam(excludeScope)
  const ending = kind ? undefined : type
  const [matches, hasType] = [matchesAllQueryWords(query), hasExtensionOf(ending)]
  // Whoever names a folder wants to see what is in it, whatever it and those above it are called. So it is with the home.
  const folders = [scope ?? []].flat()
  const below = (path: string) => path.slice([...folders, homedir()].find(folder => path.startsWith(folder))?.length)
  const fits = (path: string) =>
    hasType(path) && matches(path) && !isSkipped(below(path)) && !(without && isInScope(path, without))
  const words = lookupWords(query)
  const look = (scope: FileSearchQuery['scope'], folders?: string[]) => {
    const within = normalizeScopeParam(scope)
    const isWanted = (path: string) => (!within || isInScope(path, within)) && fits(path)
    const wanted = { words: words.length > 0 ? words : [''], fits: isWanted, most }
    return find({ ...wanted, ...(folders && { folders }) }, ending)
  }
  const isNamed = folders.length > 0 && folders.every(folder => isAbsolute(folder))
  // In each by itself: what an index has of one says nothing of another, which may lie on a drive that it leaves out.
  const found = await Promise.all(isNamed ? folders.map(folder => look(folder, [folder])) : [look(scope)])
  const scored: { path: string; score: number }[] = []
  await inSteps(new Set(found.flat()), path => scored.push({ path, score: scoreMatch(path, query) }))
  const candidates = scored.sort((a, b) => b.score - a.score).map(({ path }) => path)
  const paths = filter.withholds ? candidates.filter(filter.mayRead) : candidates
  const closed = filter.withholds ? candidates.filter(path => !filter.mayRead(path)) : []
  const withheld = withheldLabels(closed, filter.home)

  const rows: FileSearchRow[] = []
  for (let from = 0; from < paths.length && (sorted || rows.length < limit); from += limit) {
    await pause()
    const looked = filesToRaw(paths.slice(from, from + limit))
    rows.push(...applyPosixFilters(kind ? narrowStructural(looked, kind) : looked, asked))
  }
  return { rows: sortRows(rows, sortBy).slice(0, limit), withheld }
}

/** More than a home folder mostly holds. */
const PATHS_MOST = 300_000

const BOUNDS = ['minSize', 'maxSize', 'modifiedAfter', 'modifiedBefore', 'createdAfter', 'createdBefore'] as const

const findFilesRawPlatform: Finder = async (wanted, type) => {
  const find = { darwin: findFilesRawMacOS, linux: findFilesRawLinux, win32: findFilesRawWindows }[
    process.platform as string
  ]
  if (!find) return []
  // The tools look for letters as they are written, and names from a Mac often have their accents apart.
  const words = wanted.words.join(' ')
  const forms = new Set([words.normalize('NFC'), words.normalize('NFD')])
  const found = await Promise.all([...forms].map(form => find({ ...wanted, words: form.split(' ') }, type)))
  return [...new Set(found.flat())]
}

/** Files by name in words for an AI agent, with what could not be searched and why. */
export async function findFilesOS(asked: FileSearchQuery, platform = process.platform): Promise<string> {
  const type = asked.type || (asked.foldersOnly ? 'folders' : undefined)
  const limit = asked.limit || 50
  if (await hasService(platform)) return findFilesWindows({ ...asked, type, limit })
  try {
    const { rows, withheld } = await searchPosix({ ...asked, type, limit })
    const note = lacksIndex() ? NO_INDEX_HINT : withheld.length > 0 ? withheldNote(withheld) : ''
    return formatRows(rows) + (note && `\n\n${note}`)
  } catch (error) {
    return `${platform === 'darwin' ? 'Spotlight' : 'File'} search failed: ${(error as Error).message}`
  }
}

async function findFilesWindows(asked: FileSearchQuery): Promise<string> {
  try {
    const rows = await vornideSearch(asked)
    return listed(rows, 'file', row => (row.isDir ? row.path : `${row.path}  (${formatSize(row.size)})`))
  } catch (error) {
    return `Vornide search failed: ${(error as Error).message}`
  }
}

/** What an AI agent is told of the rows found. */
function formatRows(rows: FileSearchRow[]): string {
  return listed(rows, 'file', row => (row.size >= 0 ? `${row.path}  (${formatSizeShort(row.size)})` : row.path))
}

/** The same with folders marked and the time of the last change. */
export function formatMCPResults(rows: FileSearchRow[]): string {
  return listed(rows, 'result', row => {
    const changed = formatTimestamp(row.modified)
    return `${row.path}  ${row.isDir ? '[DIR]' : formatSize(row.size || 0)}${changed && `  ${changed}`}`
  })
}

function listed(rows: FileSearchRow[], thing: string, line: (row: FileSearchRow) => string): string {
  if (rows.length === 0) return 'No files found.'
  return [`Found ${rows.length} ${thing}${rows.length === 1 ? '' : 's'}:`, ...rows.map(line)].join('\n')
}

/** Why places on this Mac were not searched, and what the person can do about it. */
export function withheldNote(labels: string[], mode = currentAccess().mode): string {
  const places = sayList(labels)
  return mode === 'everything'
    ? `Not searched: ${places}. Full Disk Access is on for the Velloran app but not for the program running this search (the terminal or the agent tool): turn it on for that program in System Settings, Privacy and Security, Full Disk Access, or choose folders in the app.`
    : `Not searched on this Mac until the person allows it: ${places}. They choose once, in the Velloran app (Search): Full Disk Access, or the folders to include.`
}

function formatSize(bytes: number): string {
  if (bytes < 0) return ''
  if (bytes < KIB) return `${bytes} B`
  if (bytes < MIB) return `${(bytes / KIB).toFixed(1)} KB`
  return bytes < GIB ? `${(bytes / MIB).toFixed(1)} MB` : `${(bytes / GIB).toFixed(2)} GB`
}

function formatSizeShort(bytes: number): string {
  if (bytes < KIB) return `${bytes}B`
  return bytes < MIB ? `${(bytes / KIB).toFixed(1)}K` : `${(bytes / MIB).toFixed(1)}M`
}

function formatTimestamp(seconds?: number): string {
  return seconds && seconds > 0 ? localTime(seconds * 1000) : ''
}
