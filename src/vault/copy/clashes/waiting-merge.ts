import { copyStatus } from '../../engine/copy-status.ts'
import type { ProjectRuntime } from '../../turns/runtime.ts'
import { type ClashFile, readClashFile } from '../merging/clash-file.ts'
import { commonAncestor } from '../record/common-ancestor.ts'

/** Whether an engine merge waits with clashing files. */
export async function waitingMerge(root: string): Promise<boolean> {
  const { mergeWaits, clashing } = await copyStatus(root)
  return mergeWaits && clashing.length > 0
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
  const { mergeWaits, clashing, here, incoming, vault } = await copyStatus(root)
  if (!mergeWaits) {
    // Another process has ended the merge that this one remembers.
    if (runtime.status === 'conflict') runtime.status = 'ready'
    delete runtime.conflictFiles
    return null
  }
  const paths = clashing.length > 0 ? clashing : (runtime.conflictFiles ?? [])
  const other = incoming && incoming !== here ? incoming : vault
  if (paths.length === 0) return []
  if (!here || !other)
    throw new Error(`could not work out ${here ? "the other side's" : "this copy's"} version of ${paths[0]}`)
  const saves = { here, other, base: await commonAncestor(root, here, other) }
  const read: ClashFile[] = []
  for (const path of paths) read.push(await readClashFile(root, path, saves, scratch))
  return read
}
