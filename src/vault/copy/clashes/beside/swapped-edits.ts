import { join } from 'node:path'
import { sameBytes } from '../../../../base/file-sha256.ts'
import { inSteps } from '../../../../base/pause.ts'
import { statAt } from '../../../../base/stat-at.ts'
import { insideCopy } from '../../../../base/stored-path.ts'
import { stageByName, unstageByName } from '../../../engine/stage.ts'
import { copyInto, dropTmp, exchange } from '../../files/scratch.ts'
import { heldOutOfSaves } from './held-out-of-saves.ts'
import { endOldSettleFirst } from './settle-first-record.ts'
import { liveSwaps, type PathSwap, readSwaps, writeSwaps } from './swaps-record.ts'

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

/**
 * Before a commit: edits of swapped-in versions are staged as theirs, and what no save may take is unstaged. A save of
 * named files stages nothing else, so `stage` is false for it.
 */
export async function holdSwapped(root: string, options: { stage?: boolean } = {}): Promise<void> {
  const { places } = await carryInSteps(root)
  if (places.length > 0 && options.stage !== false) await stageByName(root, places)
  const held = await heldOutOfSaves(root)
  if (held.length > 0) await unstageByName(root, held)
  endOldSettleFirst(root)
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

function carryEdit(root: string, path: string, place: string): boolean {
  if (!statAt(join(root, path))?.isFile() || sameBytes(join(root, path), join(root, place))) return false
  const shown = insideCopy(root, path, 'a superposed path')
  copyInto(root, shown, insideCopy(root, place, "a set-aside version's place"))
  return true
}
