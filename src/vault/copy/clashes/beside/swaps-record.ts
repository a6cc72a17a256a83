import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { sameBytes } from '../../../../base/file-sha256.ts'
import { statAt } from '../../../../base/files-and-folders.ts'
import { readJsonOr } from '../../../../base/json-file.ts'
import { inSteps } from '../../../../base/pause.ts'
import { replaceOrOverwrite } from '../../../../base/replace-file.ts'
import { insideCopy } from '../../../../base/stored-path.ts'
import { copyInto, dropTmp, exchange } from '../../files/scratch.ts'
import { noPaths, readSuperposed, type SuperpositionRecord } from './superposition-record.ts'

/** This computer's own view of the clashes; never saved with the project. */
export const SWAPS_FILE = '.quarn/velloran-swaps'

export type PathSwap = {
  /** The set-aside version now at the path. */
  at?: string
  /** Copies of other versions next to it, with the digests they were written with. */
  beside?: string[]
  besideHash?: Record<string, string>
  /** While an engine run has the kept version at the path. */
  lifted?: boolean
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

function saysSomething({ at, beside = [], viewed = {} }: PathSwap): boolean {
  return at !== undefined || beside.length > 0 || Object.keys(viewed).length > 0
}

/** The swaps of paths that are still open in the superposition record. */
export function liveSwaps(root: string, record: SuperpositionRecord = readSuperposed(root)): SwapsRecord {
  const swaps = readSwaps(root)
  const paths = noPaths<PathSwap>()
  for (const [path, swap] of Object.entries(swaps.paths)) if (record.paths[path]) paths[path] = swap
  return { ...swaps, paths }
}

type CarriedEdits = {
  /** Set-aside files that took up edits. */
  places: string[]
  /** Paths whose edits could not be kept: nothing may be written there. */
  failed: Set<string>
}

/** Writes what was edited in swapped-in versions into their set-aside files, at every path or at one. */
export function carrySwappedEdits(root: string, only?: string): CarriedEdits {
  const carried: CarriedEdits = { places: [], failed: new Set() }
  for (const [path, swap] of Object.entries(liveSwaps(root).paths))
    if (only === undefined || path === only) carryFrom(root, path, swap, carried)
  return carried
}

/** The same with pauses, at every path. */
export async function carryInSteps(root: string): Promise<CarriedEdits> {
  const carried: CarriedEdits = { places: [], failed: new Set() }
  await inSteps(Object.entries(liveSwaps(root).paths), ([path, swap]) => carryFrom(root, path, swap, carried))
  return carried
}

function carryFrom(root: string, path: string, { at, lifted }: PathSwap, carried: CarriedEdits): void {
  if (!at || lifted) return
  try {
    if (carryEdit(root, path, at)) carried.places.push(at)
  } catch (error) {
    carried.failed.add(path)
    console.warn(
      `[superposition] ${root}: the edits at ${path} could not be kept in ${at}: ${(error as Error).message}`,
    )
  }
}

function carryEdit(root: string, path: string, place: string): boolean {
  if (!statAt(join(root, path))?.isFile() || sameBytes(join(root, path), join(root, place))) return false
  const shown = insideCopy(root, path, 'a superposed path')
  copyInto(root, shown, insideCopy(root, place, "a set-aside version's place"))
  return true
}

/** What is at these paths counts as a file of the project again. Edits of versions shown there are kept first. */
export function stopShowing(root: string, paths: string[]): void {
  const { failed } = carrySwappedEdits(root)
  const lost = paths.find(path => failed.has(path))
  if (lost !== undefined) throw new Error(`the edits at ${lost} could not be kept, so nothing was written there`)
  const swaps = readSwaps(root)
  const shown = paths.flatMap(path => swaps.paths[path] ?? []).filter(swap => swap.at)
  if (shown.length === 0) return
  for (const swap of shown) delete swap.at
  writeSwaps(root, swaps)
}

/** Puts another text, or none, where a version is shown. What was typed there until the last moment stays that version's. */
export function replaceShown(root: string, path: string, place: string, from: string | null): void {
  const aside = insideCopy(root, place, "a set-aside version's place")
  const was = exchange(root, from, insideCopy(root, path, 'a superposed path'))
  if (was === undefined) return
  if (!sameBytes(was, aside)) copyInto(root, was, aside)
  dropTmp(was)
}
