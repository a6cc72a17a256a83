import { join } from 'node:path'
import { kelm } from '../../engine/kelm.ts'
import { jsonLine } from '../../engine/output/output-lines.ts'
import { rootFor } from '../file-in-copy.ts'
import { hereElseOnVault } from '../here-else-on-vault.ts'
import { saveAt } from '../save-named.ts'
import { changeLetter, type Described, mergedIn, metadataOf, noteDescription, saveNumber } from '../save-row.ts'

const MOST_ENTRIES = 5000

export type FileHistoryEntry = Described & {
  version: number
  signature: string
  /** A, M, D or R, followed by " (merge)" for a merge save. */
  change: string
  /** Where the file was before this save. */
  fromPath?: string
  /** It came in by a merge, so that its number may name another save here. */
  side?: true
  /** A clash, or a merge of both texts, left it aside: it never stood on the copy's own line. */
  aside?: true
}

export type FileHistoryOptions = {
  limit?: number
  /** Only saves below this number. */
  before?: number | undefined
  /** The file need not exist on disk. */
  gone?: boolean
  /** Read this copy and never the vault. */
  local?: boolean
  /** Also the saves that came in by merges, which the copy's own line passes by. */
  merged?: boolean
}

type FileHistoryPage = {
  entries: FileHistoryEntry[]
  more: boolean
  /** What to pass as `before` for the next page. */
  next: number | null
}

/** The saves that changed a file, newest first; empty when they cannot be read. */
export async function fileHistoryPageQuiet(
  root: string,
  file: string,
  options: FileHistoryOptions = {},
): Promise<FileHistoryPage> {
  const read = await readPage(root, file, options)
  return 'failed' in read ? { entries: [], more: false, next: null } : read
}

/** The same as a list. Throws when the history could not be read, so that nobody takes it for "never saved". */
export async function fileHistoryQuiet(
  root: string,
  file: string,
  options: FileHistoryOptions = {},
): Promise<FileHistoryEntry[]> {
  const read = await readPage(root, file, options)
  if ('failed' in read) throw new Error(read.failed)
  return read.entries
}

async function readPage(
  root: string,
  file: string,
  { limit = 100, before, gone = false, local = false, merged = false }: FileHistoryOptions,
): Promise<FileHistoryPage | { failed: string }> {
  const nothing: FileHistoryPage = { entries: [], more: false, next: null }
  const most = Math.max(1, Math.min(MOST_ENTRIES, Math.trunc(limit) || 1))
  const place = rootFor(root, file, !gone)
  if (!place || (before !== undefined && !(Number.isInteger(before) && before > 1))) return nothing
  const args = ['--json', 'file', 'history', join(root, place.rel), String(most + 1)]
  if (before !== undefined) args.push('--revision', String(before - 1))
  const read = (more: string[]) => {
    const run = (offline: boolean) => kelm(root, [...args, ...more], { offline })
    return local ? run(true) : hereElseOnVault(root, run)
  }
  const [run, line] = await Promise.all([read(merged ? ['--merged'] : []), merged ? read([]) : undefined])
  if (!run.ok) return { failed: run.out.trim().slice(0, 200) || 'the history of that file could not be read' }
  const entries = parseEntries(run.out)
  if (line?.ok) markSides(entries, parseEntries(line.out))
  if (entries.length <= most) return { entries, more: false, next: null }
  entries.length = most
  return { entries, more: true, next: entries.at(-1)?.version ?? null }
}

function markSides(entries: FileHistoryEntry[], line: FileHistoryEntry[]): void {
  const told = new Set(entries.map(({ signature }) => signature))
  const own = new Set(line.map(({ signature }) => signature))
  let next = 0
  for (const entry of entries) {
    if (own.has(entry.signature)) {
      next = line.findIndex(({ signature }, place) => place >= next && signature === entry.signature) + 1
      continue
    }
    entry.side = true
    // A merge that took a text as it came is no version of its own.
    const took = line[next]
    const isTaken = took && !told.has(took.signature) && Date.parse(entry.date) <= Date.parse(took.date)
    if (!isTaken) entry.aside = true
  }
}

function parseEntries(out: string): FileHistoryEntry[] {
  const entries: FileHistoryEntry[] = []
  for (const text of out.split('\n')) {
    const line = text.startsWith('{') ? jsonLine(text) : undefined
    const data = (line?.data ?? {}) as Record<string, unknown>
    const entry = entries.at(-1)
    if (line?.tagName === 'fileHistory') entries.push(openEntry(data))
    else if (line?.tagName === 'metadata' && entry) {
      const { key, value } = metadataOf(data)
      noteDescription(entry, key, value)
    }
  }
  return entries
}

function openEntry(data: Record<string, unknown>): FileHistoryEntry {
  const letter = changeLetter(data.action, data.fromPath)
  const entry: FileHistoryEntry = {
    version: saveNumber(data.revisionNumber),
    date: '',
    message: 'version',
    signature: typeof data.revision === 'string' ? data.revision : '',
    change: mergedIn(data.parent) ? `${letter} (merge)` : letter,
  }
  if (typeof data.fromPath === 'string' && data.fromPath !== '') entry.fromPath = data.fromPath
  return entry
}

const MOST_SAVES = 1000

/** What a file was called at an earlier save, when that was another name. */
export async function nameAt(root: string, path: string, save: string): Promise<string | undefined> {
  const asked = await saveAt(root, save, { localOnly: true })
  if (!asked) return undefined
  const { entries } = await fileHistoryPageQuiet(root, path, { limit: MOST_SAVES, gone: true, local: true })
  let name = path
  for (const { version, fromPath } of entries) if (version > asked.version) name = fromPath ?? name
  return name === path ? undefined : name
}
