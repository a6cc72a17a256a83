import { nameOfAuthor } from '../../../base/author-line.ts'
import { fewAtATime } from '../../../base/pause.ts'
import { fileHistoryPageQuiet } from '../../history/files-at-saves/file-history.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { SUPERPOSED_FILE } from '../../rules/own-folders.ts'
import { pathInProject } from '../../rules/path-in-project.ts'
import { textAtRevision } from '../files/file-at.ts'
import {
  type ClashEntry,
  emptyRecord,
  type PathSince,
  parseRecord,
  readSuperposed,
} from './beside/superposition-record.ts'
import { readSwaps } from './beside/swaps-record.ts'
import { clashLabels, type LabelledSides } from './clash-labels.ts'
import { READS_AT_ONCE } from './open-clashes.ts'
import { sinceOf } from './since-the-clash.ts'

const USUAL_LIMIT = 200

const MOST = 1000

/** The save that opened or settled a clash. */
type SaveMark = { save: string; number: number; by: string; date: string }

type PastClash = LabelledSides & {
  path: string
  opened: SaveMark | null
  settled: SaveMark | null
  since?: PathSince
}

type ClashHistory = {
  ok: true
  open: PastClash[]
  /** Newest first. */
  settled: PastClash[]
  /** How many saves of the record were read. */
  read: number
  /** Whether the record has older saves. */
  more: boolean
}

type ClashHistoryOptions = {
  path?: string
  /** Also those already settled, and when each was opened and settled. */
  all?: boolean
  limit?: number
  /** Read this copy and never the vault. */
  local?: boolean
}

type Row = Pick<ClashEntry, 'kept' | 'versions'> & Omit<PastClash, 'kept' | 'versions'>

export type ClashesWithSaves = { open: Row[]; settled: Row[]; read: number; more: boolean }

/** The open clashes of a project and, when asked, its past ones. */
export async function superposedClashes(root: string, options: ClashHistoryOptions = {}): Promise<ClashHistory> {
  const { open, settled, read, more } = await clashesWithSaves(root, options)
  const [openClashes, past] = await Promise.all([label(root, await withSince(root, open)), label(root, settled)])
  return { ok: true, open: openClashes, settled: past, read, more }
}

/** The same without what takes a read for each clash: the labels of its sides, and what became of its path since. */
export async function clashesWithSaves(root: string, options: ClashHistoryOptions = {}): Promise<ClashesWithSaves> {
  const only = options.path && pathInProject(options.path)
  const considered = (path: string) => only === undefined || path === only
  const open = Object.entries(readSuperposed(root).paths).flatMap(([path, { kept, versions, since }]): Row[] =>
    considered(path) ? [{ path, kept, versions, opened: null, settled: null, ...(since && { since }) }] : [],
  )
  const past = options.all
    ? await pastRows(root, considered, options)
    : { opened: new Map(), settled: [], read: 0, more: false }
  for (const row of open) row.opened = past.opened.get(row.path) ?? null
  return { open, settled: past.settled.reverse(), read: past.read, more: past.more }
}

function withSince(root: string, open: Row[]): Promise<Row[]> {
  const swaps = readSwaps(root)
  return fewAtATime(open, READS_AT_ONCE, async row => {
    const since = row.since ?? (swaps.paths[row.path]?.at ? null : await sinceOf(root, row.path, row.kept))
    return since ? { ...row, since } : row
  })
}

type Past = { opened: Map<string, SaveMark>; settled: Row[]; read: number; more: boolean }

/** Walks the saves of the record from the oldest: a path that appears was opened there, one that goes was settled. */
async function pastRows(
  root: string,
  considered: (path: string) => boolean,
  { limit = USUAL_LIMIT, local }: ClashHistoryOptions,
): Promise<Past> {
  const history = await fileHistoryPageQuiet(root, SUPERPOSED_FILE, {
    limit: Math.min(MOST, Math.max(1, limit)),
    local: local === true || !isPublished(root),
    gone: true,
  })
  const opened = new Map<string, SaveMark>()
  const settled: Row[] = []
  let before = emptyRecord()
  const entries = history.entries.toReversed()
  const texts = await fewAtATime(entries, READS_AT_ONCE, entry =>
    textAtRevision(root, SUPERPOSED_FILE, entry.signature),
  )
  for (const [at, entry] of entries.entries()) {
    const mark = { save: entry.signature, number: entry.version, by: nameOfAuthor(entry.author), date: entry.date }
    const text = texts[at] ?? null
    // A record that can't be read just now must not look as if everything had been settled.
    const record = text === null && !entry.change.startsWith('D') ? before : parseRecord(text)
    for (const path of Object.keys(record.paths)) if (considered(path) && !before.paths[path]) opened.set(path, mark)
    for (const [path, { kept, versions }] of Object.entries(before.paths)) {
      if (!considered(path) || record.paths[path]) continue
      settled.push({ path, kept, versions, opened: opened.get(path) ?? null, settled: mark })
      opened.delete(path)
    }
    before = record
  }
  return { opened, settled, read: history.entries.length, more: history.more }
}

function label(root: string, rows: Row[]): Promise<PastClash[]> {
  return fewAtATime(rows, READS_AT_ONCE, async row => ({
    ...row,
    ...(await clashLabels(root, row.path, row.kept, row.versions)),
  }))
}
