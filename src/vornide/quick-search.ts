import { findFilesOSRaw } from './find-files.ts'
import type { FileSearchQuery } from './search-posix.ts'
import type { FoundRows } from './vornide-search.ts'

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
