import { GIB, KIB, MIB } from '../base/sizes.ts'
import { localTime } from '../base/times.ts'
import { currentAccess, sayList } from './macos-access.ts'
import type { FileSearchRow } from './matching/filter-and-sort.ts'
import { lacksIndex, NO_INDEX_HINT } from './platform-tools/linux-search.ts'
import { type FileSearchQuery, searchPosix } from './search-posix.ts'
import { type FoundRows, isVornideReady, vornideSearch, vornideStarted } from './vornide-search.ts'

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

/** The same in words for an AI agent, with what could not be searched and why. */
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

async function hasService(platform: NodeJS.Platform): Promise<boolean> {
  if (platform === 'win32') await vornideStarted()
  return platform === 'win32' && isVornideReady()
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
