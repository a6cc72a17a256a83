import { setTimeout as wait } from 'node:timers/promises'
import { type CopyStatus, copyStatus } from '../../../engine/copy-status.ts'
import { unsavedHere } from '../../../history/project-status.ts'
import { commonAncestor } from '../../../history/saves-apart.ts'
import { changedPlaces, versionDiffQuiet } from '../../../history/version-diff.ts'
import { tellsOfClashes } from '../../../rules/own-folders.ts'
import { holdingCopy } from '../../../turns/holding-copy.ts'
import { noteStatus, type ProjectRuntime } from '../../../turns/runtime.ts'
import { fileLeftAt } from '../../files/file-at.ts'
import { tmpIn } from '../../files/scratch.ts'
import { savedHere } from '../../files/unsaved-edits.ts'
import { readSwaps, shownFiles } from '../beside/swaps-record.ts'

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

/** The save that a waiting merge brings to the copy's own. */
export function otherSave({
  here,
  incoming,
  vault,
}: Pick<CopyStatus, 'here' | 'incoming' | 'vault'>): string | null | undefined {
  return incoming && incoming !== here ? incoming : vault
}

async function mergedSaves(root: string, status: CopyStatus): Promise<MergedSaves | null> {
  const [here, other] = [status.here, otherSave(status)]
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
  const isBrought = new Set(changedPlaces(brought.files))
  // The text of a version shown at its path lies in its own file, too.
  for (const path of shownFiles(readSwaps(root))) isBrought.delete(path)
  const edited: string[] = []
  for (const { rel } of unsaved)
    if (isBrought.has(rel) && !tellsOfClashes(rel) && !(await savedHere(root, rel, saves.other))) edited.push(rel)
  return edited
}

/** The saves that a waiting merge joins, and the one both come from. */
type MergedSaves = { here: string; other: string; base: string | null }

/** A clashing file as those saves hold it, in scratch files; null where a save has no such file. */
export type ClashFile = { path: string; here: string | null; other: string | null; base: string | null }

/** Reads a clashing file on both sides; `scratch` takes up the files made. Throws when a side can't be read. */
export async function readClashFile(
  root: string,
  path: string,
  saves: MergedSaves,
  scratch: string[],
): Promise<ClashFile> {
  const read = async (save: string | null) => {
    const file = tmpIn(root, 'side')
    scratch.push(file)
    const state = save ? await fileLeftAt(root, path, save, file) : 'absent'
    return { state, file: state === 'written' ? file : null }
  }
  const [here, other, base] = await Promise.all([read(saves.here), read(saves.other), read(saves.base)])
  if (here.state === 'failed') throw new Error(`${path} could not be read on this side; the clash waits`)
  if (other.state === 'failed') throw new Error(`${path} could not be read on the other side; the clash waits`)
  return { path, here: here.file, other: other.file, base: base.file }
}
