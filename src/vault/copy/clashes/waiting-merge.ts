import { setTimeout as wait } from 'node:timers/promises'
import { type CopyStatus, copyStatus } from '../../engine/copy-status.ts'
import { unsavedHere } from '../../history/project-status.ts'
import { commonAncestor } from '../../history/saves-apart.ts'
import { versionDiffQuiet } from '../../history/version-diff.ts'
import { tellsOfClashes } from '../../rules/own-folders.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { noteStatus, type ProjectRuntime } from '../../turns/runtime.ts'
import { savedHere } from '../files/saved-here.ts'
import { readSwaps, shownFiles } from './beside/swaps-record.ts'
import { type ClashFile, type MergedSaves, readClashFile } from './merging/clash-file.ts'

/** Whether an engine merge waits with clashing files. */
export async function waitingMerge(root: string): Promise<boolean> {
  const { mergeWaits, clashing } = await copyStatus(root)
  return mergeWaits && clashing.length > 0
}

const POLL_MS = 200

/**
 * The same, for a person. While somebody is at work on the copy, that merge is theirs to end, and files have both texts with
 * marks between them: the answer comes once it is ended, or left.
 */
export async function mergeWaitsForPerson(root: string): Promise<boolean> {
  while (await waitingMerge(root)) {
    if (await holdingCopy(root, async () => ({}), 0)) return true
    await wait(POLL_MS)
  }
  return false
}

/**
 * The clashing files of the merge that waits, with both their sides; null when none waits. `scratch` takes up the files
 * made. The list is empty for a merge that only lacks its save.
 */
export async function clashingFiles(
  root: string,
  runtime: ProjectRuntime,
  scratch: string[],
): Promise<ClashFile[] | null> {
  const status = await copyStatus(root)
  const { mergeWaits, clashing } = status
  if (!mergeWaits) {
    // Another process has ended the merge that this one remembers.
    if (runtime.status === 'conflict') noteStatus(runtime, 'ready')
    delete runtime.conflictFiles
    return null
  }
  const paths = clashing.length > 0 ? clashing : (runtime.conflictFiles ?? [])
  if (paths.length === 0) return []
  const saves = await mergedSaves(root, status)
  if (!saves)
    throw new Error(`could not work out ${status.here ? "the other side's" : "this copy's"} version of ${paths[0]}`)
  const read: ClashFile[] = []
  for (const path of paths) read.push(await readClashFile(root, path, saves, scratch))
  return read
}

async function mergedSaves(root: string, { here, incoming, vault }: CopyStatus): Promise<MergedSaves | null> {
  const other = incoming && incoming !== here ? incoming : vault
  return here && other ? { here, other, base: await commonAncestor(root, here, other) } : null
}

/** The files that the waiting merge took from the other side and that a person has written to since. */
export async function editedAfterMerge(root: string): Promise<string[]> {
  const status = await copyStatus(root)
  const saves = status.mergeWaits ? await mergedSaves(root, status) : null
  const unsaved = (await unsavedHere(root))?.filter(({ change }) => change !== 'D')
  if (!saves || unsaved?.length === 0) return []
  const brought = await versionDiffQuiet(root, saves.base ?? saves.here, saves.other)
  if (!unsaved || !brought.ok) throw new Error('could not read which files you have changed since the merge')
  const isBrought = new Set(brought.files.flatMap(({ path, fromPath }) => [path, fromPath]))
  // The text of a version shown at its path lies in its own file, too.
  for (const path of shownFiles(readSwaps(root))) isBrought.delete(path)
  const edited: string[] = []
  for (const { rel } of unsaved)
    if (isBrought.has(rel) && !tellsOfClashes(rel) && !(await savedHere(root, rel, saves.other))) edited.push(rel)
  return edited
}
