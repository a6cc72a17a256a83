import { isAbsolute } from 'node:path'
import { liveGate, type SearchReadFilter, withheldLabels } from './macos-access.ts'
import { hasExtensionOf, isStructuralType } from './matching/file-types.ts'
import {
  applyPosixFilters,
  type FileSearchRow,
  filesToRaw,
  narrowStructural,
  type RowBounds,
  scoreMatch,
  sortRows,
} from './matching/filter-and-sort.ts'
import { lookupWords, matchesAllQueryWords } from './matching/matches-query.ts'
import { isInScope, isSkipped, normalizeScopeParam } from './matching/where-to-search.ts'
import { findFilesRawLinux } from './platform-tools/linux-search.ts'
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
  const most = limit * (kind || type || scope || excludeScope || filtered || sorted ? 10 : 3)

  const without = normalizeScopeParam(excludeScope)
  const ending = kind ? undefined : type
  const [matches, hasType] = [matchesAllQueryWords(query), hasExtensionOf(ending)]
  // Whoever names a folder wants to see what is in it, whatever it and those above it are called.
  const folders = [scope ?? []].flat()
  const below = (path: string) => path.slice(folders.find(folder => path.startsWith(folder))?.length)
  const fits = (path: string) =>
    hasType(path) && matches(path) && !isSkipped(below(path)) && !(without && isInScope(path, without))
  const words = lookupWords(query)
  const look = (scope: FileSearchQuery['scope'], folders?: string[]) => {
    const within = normalizeScopeParam(scope)
    const isWanted = (path: string) => (!within || isInScope(path, within)) && fits(path)
    const wanted = { words: words.length > 0 ? words : [''], fits: isWanted, most: 3 * most }
    return find({ ...wanted, ...(folders && { folders }) }, ending)
  }
  const isNamed = folders.length > 0 && folders.every(folder => isAbsolute(folder))
  // In each by itself: what an index has of one says nothing of another, which may lie on a drive that it leaves out.
  const found = await Promise.all(isNamed ? folders.map(folder => look(folder, [folder])) : [look(scope)])
  const candidates = [...new Set(found.flat())]
    .map(path => ({ path, score: scoreMatch(path, query) }))
    .sort((a, b) => b.score - a.score)
    .map(({ path }) => path)
  const paths = filter.withholds ? candidates.filter(filter.mayRead) : candidates
  const closed = filter.withholds ? candidates.filter(path => !filter.mayRead(path)) : []
  const withheld = withheldLabels(closed, filter.home)

  if (!kind && !filtered && !sorted) return { rows: filesToRaw(paths, limit), withheld }
  let rows = filesToRaw(paths, most)
  if (kind) rows = narrowStructural(rows, kind)
  if (filtered) rows = applyPosixFilters(rows, asked)
  return { rows: sortRows(rows, sortBy).slice(0, limit), withheld }
}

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
