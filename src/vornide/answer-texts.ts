/*
 * Puts the rows of a file search into the plain text that an AI agent reads, and words the notes
 * on why a search was slow or incomplete. Both row formats hand `listed` a function for one line;
 * it adds the headline and answers for an empty result.
 */
import { localTime } from '../base/local-time.ts'
import { GIB, KIB, MIB } from '../base/sizes.ts'
import { sayList } from './macos-access/protected-places.ts'
import { currentAccess } from './macos-access/search-access.ts'
import type { FileSearchRow } from './matching/filter-and-sort.ts'

export const NO_INDEX_HINT =
  'No file index found (plocate). Search is walking the disk, which is far slower. Install it with `sudo apt install plocate`, `sudo pacman -S plocate` or `sudo dnf install plocate`, then run `sudo updatedb`.'

/** What an AI agent is told of the rows found. */
export function formatRows(rows: FileSearchRow[]): string {
  // A negative size leaves the path alone, while an empty file still shows "(0B)".
  return listed(rows, 'file', row => (row.size >= 0 ? `${row.path}  (${formatSizeShort(row.size)})` : row.path))
}

/** The same with folders marked and the time of the last change. */
export function formatMCPResults(rows: FileSearchRow[]): string {
  return listed(rows, 'result', row => {
    // Empty without a time, and then the `&&` below adds no trailing spaces either.
    const changed = formatTimestamp(row.modified)
    return `${row.path}  ${row.isDir ? '[DIR]' : formatSize(row.size || 0)}${changed && `  ${changed}`}`
  })
}

export function listed(rows: FileSearchRow[], thing: string, line: (row: FileSearchRow) => string): string {
  if (rows.length === 0) return 'No files found.'
  return [`Found ${rows.length} ${thing}${rows.length === 1 ? '' : 's'}:`, ...rows.map(line)].join('\n')
}

/** Why places on this Mac were not searched, and what the person can do about it. */
export function withheldNote(labels: string[], mode = currentAccess().mode): string {
  const places = sayList(labels)
  // In this mode the app already has access, so the advice is about the program that runs the
  // search.
  return mode === 'everything'
    ? `Not searched: ${places}. Full Disk Access is on for the Velloran app but not for the program running this search (the terminal or the agent tool): turn it on for that program in System Settings, Privacy and Security, Full Disk Access, or choose folders in the app.`
    : `Not searched on this Mac until the person allows it: ${places}. They choose once, in the Velloran app (Search): Full Disk Access, or the folders to include.`
}

/**
 * Each limit belongs to the larger unit: exactly `MIB` bytes give "1.0 MB".
 */
export function formatSize(bytes: number): string {
  if (bytes < 0) return ''
  if (bytes < KIB) return `${bytes} B`
  if (bytes < MIB) return `${(bytes / KIB).toFixed(1)} KB`
  return bytes < GIB ? `${(bytes / MIB).toFixed(1)} MB` : `${(bytes / GIB).toFixed(2)} GB`
}

/**
 * Has no unit above M and no case for negative sizes, which `formatRows` keeps away.
 */
function formatSizeShort(bytes: number): string {
  if (bytes < KIB) return `${bytes}B`
  return bytes < MIB ? `${(bytes / KIB).toFixed(1)}K` : `${(bytes / MIB).toFixed(1)}M`
}

/**
 * Takes seconds, while `localTime` is given milliseconds; a missing, zero or negative time gives
 * an empty text.
 */
function formatTimestamp(seconds?: number): string {
  return seconds && seconds > 0 ? localTime(seconds * 1000) : ''
}
