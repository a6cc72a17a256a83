import { existsSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { fileSha256 } from '../../../../base/file-sha256.ts'
import { inSteps } from '../../../../base/pause.ts'
import { insideCopy } from '../../../../base/stored-path.ts'
import { fileStamp } from '../../files/put-in-place.ts'
import { dropTmp, tmpIn } from '../../files/scratch.ts'
import { placeInside } from './copies-beside.ts'
import { keptPath } from './free-names.ts'
import { noteKept } from './kept-copies.ts'
import { mendBlanked } from './mend-blanked.ts'
import { filesMoving, type KeptFile, keptVersions, type LiftedSwaps } from './restore-lifted.ts'
import { carryInSteps, replaceShown } from './shown-version.ts'
import { readSuperposed } from './superposition-record.ts'
import { readSwaps, SWAPS_FILE, type SwapsRecord, writeSwaps } from './swaps-record.ts'

/**
 * Puts the saved versions back at every swapped path before an engine run that moves files, so that the engine never
 * takes a version shown only here for an edit. Null when there is nothing to restore.
 */
export async function liftSwaps(root: string): Promise<LiftedSwaps | null> {
  try {
    await mendBlanked(root)
    return await lift(root)
  } catch (error) {
    console.warn(`[superposition] ${root}: the swaps could not be lifted: ${(error as Error).message}`)
    return null
  }
}

async function lift(root: string): Promise<LiftedSwaps | null> {
  if (!existsSync(join(root, SWAPS_FILE)) || (await filesMoving(root))) return null
  // A clash settled meanwhile has no version left that could take up the edits at its path.
  const open = readSuperposed(root).paths
  const kept = await keptVersions(root, (path, swap) => open[path] !== undefined && swap.at !== undefined)
  try {
    const { failed } = await carryInSteps(root)
    const swaps = readSwaps(root)
    const liftable = kept.filter(({ path }) => swaps.paths[path]?.at && !failed.has(path))
    const copies = liftCopies(root, swaps)
    for (const { path } of liftable) swaps.paths[path]!.lifted = true
    writeSwaps(root, { ...swaps, lifter: { pid: process.pid, at: Date.now() } })
    // Also with nothing to lift: copies beside a clash that the run finds settled must go, or the next save takes them.
    const stamps = new Map<string, string>()
    await inSteps(liftable, kept => stamps.set(kept.path, putBack(root, kept, swaps.paths[kept.path]!.at!)))
    return { stamps, copies }
  } finally {
    await inSteps(kept, ({ scratch }) => dropTmp(scratch))
  }
}

/** Those with edits wait under a name of the person's own, where they are found also if nobody brings them back. */
function liftCopies(root: string, swaps: SwapsRecord): Map<string, string> {
  const lifted = new Map<string, string>()
  for (const [path, { beside = [], besideHash = {} }] of Object.entries(swaps.paths))
    for (const copy of beside) {
      const file = insideCopy(root, copy, 'a copy beside it')
      if (!existsSync(file)) continue
      const isEdited = !besideHash[copy] || fileSha256(file) !== besideHash[copy]
      const own = isEdited ? { path: keptPath(root, path), from: copy, of: path, at: Date.now() } : undefined
      const place = own ? placeInside(root, own.path) : tmpIn(root, 'beside')
      if (!place) continue
      if (own) noteKept(root, own)
      try {
        renameSync(file, place)
      } catch {
        // Another program has it open.
        continue
      }
      if (own) swaps.kept = [...(swaps.kept ?? []), own]
      lifted.set(copy, place)
    }
  return lifted
}

function putBack(root: string, { path, scratch, state }: KeptFile, shown: string): string {
  // Looked at afterwards, it might have an edit already.
  const stamp = state === 'written' ? fileStamp(scratch) : 'none'
  try {
    replaceShown(root, path, shown, state === 'written' ? scratch : null)
  } catch (error) {
    console.warn(`[superposition] ${root}: ${path} could not be put back before the sync: ${(error as Error).message}`)
  }
  return stamp
}
