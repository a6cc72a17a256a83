import { formatRows, formatSize, listed, NO_INDEX_HINT, withheldNote } from './answer-texts.ts'
import { lacksIndex } from './platform-tools/linux-search.ts'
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
