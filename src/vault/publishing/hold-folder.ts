import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { LockNotHad, withHeldFileLock } from '../../base/file-lock.ts'
import { makeFolders } from '../../base/make-folders.ts'
import { safeSegment } from '../../base/safe-segment.ts'
import { projectOf, projectsNow } from '../projects/projects-file.ts'
import { arrivingAt, isToBeCarriedOn, leftoverCleared, noteArrival } from './arriving.ts'

/** Somebody else has the folder, or is making it. */
export const TAKEN = 'taken'

/**
 * Works on a copy that is to come into this folder while nobody else, in this process or another, does the same. The
 * folder itself cannot be held: the engine has yet to make it.
 */
export async function holdingFolder<Answer>(
  folder: string,
  work: () => Promise<Answer>,
): Promise<Answer | typeof TAKEN> {
  try {
    return await withHeldFileLock(arrivingAt(folder), work, 0)
  } catch (error) {
    if (error instanceof LockNotHad) return TAKEN
    throw error
  }
}

/** Works on a copy in a folder of this name, or of one made of it, that nothing and nobody has. */
export async function inNewFolder<Answer>(
  parent: string,
  name: string,
  work: (folder: string) => Promise<Answer>,
): Promise<Answer | { ok: false; error: string }> {
  try {
    makeFolders(parent)
    const wanted = join(parent, safeSegment(name))
    let folder = wanted
    for (let at = Date.now(); ; at++) {
      const done = await holdingFolder(folder, async () => (isFree(folder) ? makeIn(folder, work) : TAKEN))
      if (done !== TAKEN) return done
      folder = `${wanted}-${at.toString(36)}`
    }
  } catch (error) {
    return { ok: false, error: `no copy can be made in ${parent}: ${(error as Error).message}` }
  }
}

/**
 * A process that is stopped meanwhile takes its half-made copy along, as the next one is to get the folder's name; but for
 * one that the next one carries on from.
 */
export async function makeIn<Answer>(folder: string, work: (folder: string) => Promise<Answer>): Promise<Answer> {
  const endNote = noteArrival(folder)
  const drop = () => {
    if (isToBeCarriedOn(folder)) return
    if (!projectOf(projectsNow(), folder)) rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    endNote()
  }
  process.once('exit', drop)
  try {
    return await work(folder)
  } finally {
    process.off('exit', drop)
    endNote()
  }
}

/** A folder that a project is registered at is taken also while it is missing. */
function isFree(folder: string): boolean {
  return !projectOf(projectsNow(), folder) && (!existsSync(folder) || leftoverCleared(folder))
}
