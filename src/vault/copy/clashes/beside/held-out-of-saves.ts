import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { shellWord } from '../../../../base/shell-word.ts'
import { stageByName, unstageByName } from '../../../engine/stage.ts'
import { viewVerdict } from '../../../history/view-rules-file.ts'
import { markedViews } from './marked-views.ts'
import { filesMoving } from './restore-lifted.ts'
import { endOldSettleFirst, settleFirstCopies } from './settle-first-record.ts'
import { carryInSteps } from './shown-version.ts'
import { liveSwaps, readSwaps, shownFiles, viewFilesOf } from './swaps-record.ts'

/**
 * The project paths that no save may take: swapped-in versions, copies and views beside them, texts with both versions
 * between marked lines, kept copies.
 */
export async function heldOutOfSaves(root: string): Promise<string[]> {
  const marked = await markedViews(root)
  const swaps = liveSwaps(root)
  return [
    ...shownFiles(swaps),
    ...marked.map(({ at }) => at),
    ...settleFirstCopies(root),
    ...(swaps.kept ?? []).map(copy => copy.path),
  ]
}

/** A changed file that a save does not take, why, and what settles it. */
export type HeldOut = { path: string; why: string; how: string }

/** Those of these paths that no save may take. Letter case is ignored. */
export async function heldOutAmong(root: string, paths: readonly string[]): Promise<HeldOut[]> {
  const held = new Set((await heldOutOfSaves(root)).map(path => path.toLowerCase()))
  return heldOutWhy(
    root,
    paths.filter(path => held.has(path.toLowerCase())),
  )
}

/** What a save of every change leaves out, for the person who asked for it. Another version shown at a path is no news. */
export async function heldOutOfAll(root: string): Promise<HeldOut[]> {
  const marked = (await markedViews(root)).map(({ at }) => at)
  // A file deleted while another version is shown there would come back with the next pull, without a word.
  const { paths, kept = [] } = liveSwaps(root)
  const deleted = Object.keys(paths).filter(path => paths[path]?.at && !existsSync(join(root, path)))
  const copies = [...kept.map(({ path }) => path), ...settleFirstCopies(root)].filter(path =>
    existsSync(join(root, path)),
  )
  const held = [...marked, ...deleted, ...copies].filter(path => viewVerdict(root, path).inView)
  return heldOutWhy(root, held)
}

export async function heldOutWhy(root: string, paths: readonly string[]): Promise<HeldOut[]> {
  if (paths.length === 0) return []
  const marked = await markedViews(root)
  const { paths: swapped, kept = [] } = readSwaps(root)
  const settling = settleFirstCopies(root)
  return paths.map(path => {
    const isIt = (other: string) => other.toLowerCase() === path.toLowerCase()
    const how = `settle it: quarn resolve <project> <choice> --project-relative ${shellWord(path)}`
    if (Object.entries(swapped).some(([clash, swap]) => swap.at && isIt(clash)))
      return { path, why: 'another version is swapped in here', how }
    const view = marked.find(({ at }) => isIt(at))
    if (view && !existsSync(join(root, path)))
      return { path, why: 'it is gone from here, and its two versions are not settled', how }
    if (view)
      return {
        path,
        why: 'it holds both versions between marked lines',
        how: `put them together there, or pick one: quarn resolve <project> <choice> --project-relative ${shellWord(view.clash)}`,
      }
    const clash = Object.entries(swapped).find(([clash, swap]) =>
      [...(swap.beside ?? []), ...viewFilesOf(clash, swap)].some(isIt),
    )?.[0]
    if (clash !== undefined)
      return { path, why: `a copy beside ${clash}, not saved`, how: `settle ${clash}, or delete the copy` }
    if (kept.some(copy => isIt(copy.path)))
      return {
        path,
        why: 'a copy kept here with your edits, never sent on its own',
        how: `share it by its own path: quarn commit <project> ${shellWord(path)}`,
      }
    if (settling.some(isIt))
      return {
        path,
        why: 'the other version brought down by push --settle-first',
        how: 'settle it and push --settle-first again',
      }
    return { path, why: 'held out of saves on this machine', how: 'settle the clash it belongs to' }
  })
}

/**
 * Before a commit: edits of swapped-in versions are staged as theirs, and what no save may take is unstaged. A save of
 * named files stages nothing else, so `stage` is false for it.
 */
export async function holdSwapped(root: string, options: { stage?: boolean } = {}): Promise<void> {
  // What a killed process left half done must not be saved as something else.
  await filesMoving(root)
  const { places } = await carryInSteps(root)
  if (places.length > 0 && options.stage !== false) await stageByName(root, places)
  const held = await heldOutOfSaves(root)
  if (held.length > 0) await unstageByName(root, held)
  endOldSettleFirst(root)
}

export function exceptHeldOut(paths: readonly string[], heldOut: readonly HeldOut[]): string[] {
  const held = new Set(heldOut.map(({ path }) => path))
  return paths.filter(path => !held.has(path))
}
