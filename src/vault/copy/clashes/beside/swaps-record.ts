import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { sameBytes } from '../../../../base/file-sha256.ts'
import { isFolder } from '../../../../base/files-and-folders.ts'
import { readJsonOr } from '../../../../base/json-file.ts'
import { replaceOrOverwrite } from '../../../../base/replace-file.ts'
import { noPaths, readSuperposed, type SuperpositionRecord } from './superposition-record.ts'

/** This computer's own view of the clashes; never saved with the project. */
export const SWAPS_FILE = '.quarn/velloran-swaps'

export type PathSwap = {
  /** The set-aside version now at the path. */
  at?: string
  /** Copies of other versions next to it, with the digests they were written with. */
  beside?: string[]
  besideHash?: Record<string, string>
  /** While the kept version is at the path for an engine run, or another text is just being put there. */
  lifted?: boolean
  /** The save of the person's own version that they put away here: it is not shown again by itself. */
  putAway?: string
  /**
   * What a three-way view wrote at the path and beside it, with its digest; null for edits of the person's own that it
   * took up. The files beside it belong to this computer's view of the clash, and no save takes them.
   */
  viewed?: Record<string, string | null>
}

/** A copy that held edits made here when its clash was settled, kept as a file of the person's own. */
export type KeptCopy = { path: string; from: string; of: string; at: number }

/** Who has versions lifted: another process must know whether that one still runs. */
type Lifter = { pid: number; at: number }

export type SwapsRecord = { v: 1; paths: Record<string, PathSwap>; kept?: KeptCopy[]; lifter?: Lifter }

export function readSwaps(root: string): SwapsRecord {
  const read = readJsonOr<SwapsRecord | null>(join(root, SWAPS_FILE), null)
  if (read?.v === 1 && read.paths && typeof read.paths === 'object')
    return { ...read, paths: Object.assign(noPaths<PathSwap>(), read.paths) }
  return { v: 1, paths: existsSync(join(root, SWAPS_FILE)) ? versionsShown(root) : noPaths() }
}

/** What a record that a power cut took must have told: a version shown at its path would be saved over the kept one. */
function versionsShown(root: string): Record<string, PathSwap> {
  const paths = noPaths<PathSwap>()
  for (const [path, { versions }] of Object.entries(readSuperposed(root).paths)) {
    const shown = versions.find(({ at }) => at && sameBytes(join(root, path), join(root, at)))
    if (shown?.at) paths[path] = { at: shown.at }
  }
  return paths
}

/** Writes the swaps without what no longer says anything; an empty record is no file. */
export function writeSwaps(root: string, swaps: SwapsRecord): void {
  const file = join(root, SWAPS_FILE)
  const paths = noPaths<PathSwap>()
  for (const [path, swap] of Object.entries(swaps.paths)) if (saysSomething(swap)) paths[path] = swap
  const kept = (swaps.kept ?? []).filter(copy => existsSync(join(root, copy.path)))
  if (Object.keys(paths).length === 0 && kept.length === 0) {
    try {
      rmSync(file, { force: true })
    } catch {}
    return
  }
  const lifted = Object.values(paths).some(swap => swap.lifted)
  const record: SwapsRecord = { v: 1, paths }
  if (kept.length > 0) record.kept = kept
  if (lifted && swaps.lifter) record.lifter = swaps.lifter
  mkdirSync(dirname(file), { recursive: true })
  replaceOrOverwrite(file, JSON.stringify(record, null, 2))
}

/** The files that three-way views laid beside a clashing one. */
export function viewFilesOf(path: string, swap: PathSwap): string[] {
  return Object.keys(swap.viewed ?? {}).filter(file => file !== path)
}

/** What of the clashes lies here for this computer alone: versions at their paths, copies and views beside them. */
export function shownFiles({ paths }: SwapsRecord): string[] {
  return Object.entries(paths).flatMap(([path, swap]) => [
    ...(swap.at ? [path] : []),
    ...(swap.beside ?? []),
    ...viewFilesOf(path, swap),
  ])
}

function saysSomething({ at, putAway, beside = [], viewed = {} }: PathSwap): boolean {
  return at !== undefined || putAway !== undefined || beside.length > 0 || Object.keys(viewed).length > 0
}

/**
 * The swaps of paths that are still open in the superposition record. Where a folder has taken a file's place, no version is
 * shown any more: held out of saves as one, all that lies in the folder would be in none.
 */
export function liveSwaps(root: string, record: SuperpositionRecord = readSuperposed(root)): SwapsRecord {
  const swaps = readSwaps(root)
  const paths = noPaths<PathSwap>()
  for (const [path, swap] of Object.entries(swaps.paths))
    if (record.paths[path]) paths[path] = swap.at && isFolder(join(root, path)) ? { ...swap, at: undefined } : swap
  return { ...swaps, paths }
}
