import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { inSteps, pause } from '../../../../base/pause.ts'
import { isMineId, myIdentityIds } from '../../../../install/author.ts'
import { fullDriveRefusal } from '../../../engine/free-space.ts'
import { tellTreeChanged } from '../../../engine/tree-changes.ts'
import { noteObeyedFiles } from '../../../history/files-programs-obey.ts'
import { filesMoving, type LiftedSwaps, NOTHING_LIFTED, restoreLifted } from './restore-lifted.ts'
import { ownVersion } from './shown-version.ts'
import { readSuperposed } from './superposition-record.ts'
import { readSwaps, writeSwaps } from './swaps-record.ts'

/** After an engine run around which versions were lifted: they are shown again, and so are the person's own. Never throws. */
export async function restoreSwaps(
  root: string,
  lifted: LiftedSwaps | null = NOTHING_LIFTED,
  madeHere?: string,
): Promise<void> {
  if (!lifted) return
  try {
    await restoreLifted(root, lifted)
    await swapOwnAfterTransfer(root, madeHere)
  } catch (error) {
    console.warn(`[superposition] ${root}: the swaps were not put back after the sync: ${(error as Error).message}`)
  }
}

/** The same after an engine run, whose answer a failure here does not change. */
export async function superposedAfterTransfer(root: string, madeHere?: string | null): Promise<void> {
  try {
    await swapOwnAfterTransfer(root, madeHere)
  } catch (error) {
    console.warn(`[superposition] ${root}: ${(error as Error).message}`)
  }
}

/**
 * After a sync that left someone else's version at a path, the person's own is shown here again, unless they put it away.
 * Where all versions are theirs, made at two computers, it is the one of the save that they made at this one (`madeHere`).
 */
export async function swapOwnAfterTransfer(root: string, madeHere?: string | null): Promise<string[]> {
  // What a dead process left lifted is shown again here, once for all of them.
  if (await filesMoving(root)) return []
  const mine = myIdentityIds()
  const shown = readSwaps(root).paths
  const own: { path: string; to: string }[] = []
  await pause()
  await inSteps(Object.entries(readSuperposed(root).paths), ([path, entry]) => {
    const version = ownVersion(entry, mine)
    const { whoId } = entry.kept
    const isMeant = whoId && (!isMineId(whoId, mine) || version?.save === madeHere)
    const isWanted = version && isMeant && shown[path]?.putAway !== version.save
    // What the person edited, deleted or keeps out of view here stays as they have it.
    if (isWanted && !shown[path]?.at && existsSync(join(root, path))) own.push({ path, to: version.at! })
  })
  if (own.length === 0 || (await fullDriveRefusal(root))) return []
  // Whoever makes a save may call any text the person's own.
  noteObeyedFiles(
    root,
    own.map(({ path }) => path),
  )
  // As after an engine run that had them lifted. One by one, each would read and write the records of all anew.
  const swaps = readSwaps(root)
  for (const { path, to } of own) swaps.paths[path] = { ...swaps.paths[path], at: to, lifted: true }
  writeSwaps(root, { ...swaps, lifter: { pid: process.pid, at: Date.now() } })
  await restoreLifted(root)
  tellTreeChanged(root)
  const now = readSwaps(root).paths
  return own.flatMap(({ path, to }) => (now[path]?.at === to ? [path] : []))
}
