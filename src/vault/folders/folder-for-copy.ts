import { createHash } from 'node:crypto'
import { existsSync, lstatSync, mkdirSync, readdirSync, rmSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { LockNotHad, withHeldFileLock } from '../../base/file-lock.ts'
import { safeSegment } from '../../base/file-names.ts'
import { dirBytes, makeFolders } from '../../base/files-and-folders.ts'
import { readFields } from '../../base/json-file.ts'
import { plainLine } from '../../base/plain-text.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { pathKey } from '../../install/path-key.ts'
import { setCloneAside } from '../downloads/partial-downloads.ts'
import { hasDot, vaultDir } from '../engine/vault-paths.ts'
import { projectOf, projectsNow } from '../projects/projects-file.ts'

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

/**
 * Works on a copy in a folder of this name, or of one made of it, that nothing and nobody has; but for the project whose place
 * it takes.
 */
export async function inNewFolder<Answer>(
  parent: string,
  name: string,
  work: (folder: string) => Promise<Answer>,
  insteadOf?: string,
): Promise<Answer | { ok: false; error: string }> {
  try {
    makeFolders(parent)
    const wanted = join(parent, safeSegment(name))
    let folder = wanted
    for (let at = Date.now(); ; at++) {
      const done = await holdingFolder(folder, async () => (isFree(folder, insteadOf) ? makeIn(folder, work) : TAKEN))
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
function isFree(folder: string, insteadOf?: string): boolean {
  const isTaken = folder !== insteadOf && projectOf(projectsNow(), folder) !== undefined
  return !isTaken && (!existsSync(folder) || leftoverCleared(folder))
}

const ALIVE_MS = 1000
/** The engine may write on for a moment after the process that started it was killed. */
const LAST_WRITES_MS = 60_000

/** Where a clone waits that was cut short, and what it brings; nothing of a copy that has to be made anew. */
type Note = { aside?: string; repository?: string }

/** The file that stands for a folder to which a copy is on its way: its lock holds the folder, its text is a note. */
export function arrivingAt(folder: string): string {
  const arriving = join(vaultDir(), 'arriving')
  mkdirSync(arriving, { recursive: true })
  return join(arriving, createHash('sha256').update(pathKey(folder)).digest('hex').slice(0, 16))
}

/** Notes that a copy is made in a folder, in case this process is killed; answers what ends the note. */
function noteArrival(folder: string): () => void {
  writeNote(folder, {})
  const alive = setInterval(() => touchNote(folder), ALIVE_MS).unref()
  return () => {
    clearInterval(alive)
    rmSync(arrivingAt(folder), { force: true })
  }
}

/** Notes where a clone goes when it is cut short; answers what takes that back. */
export function noteClone(folder: string, aside: string, repository: string): () => void {
  writeNote(folder, { aside, repository })
  return () => writeNote(folder, {})
}

/** Whether the next clone is to carry on from what lies in a folder. */
function isToBeCarriedOn(folder: string): boolean {
  return readNote(folder).aside !== undefined
}

/**
 * Clears a folder of what a killed process left there; a clone is set aside, for the next one to carry on from. False
 * when the folder holds anything else, or when somebody has worked in it since. To be called while the folder is held.
 */
export function leftoverCleared(folder: string): boolean {
  try {
    if (!isHalfMade(folder)) return false
    const { aside, repository } = noteOfCopy(folder)
    if (aside && repository) setCloneAside(folder, aside, repository, dirBytes(folder))
    else rmSync(folder, { recursive: true, maxRetries: 5 })
    rmSync(arrivingAt(folder), { force: true })
    return true
  } catch {
    return false
  }
}

/** Whether a folder holds only what has come of a copy that is on its way there, or whose process was killed. */
export function isHalfMade(folder: string): boolean {
  try {
    const note = arrivingAt(folder)
    if (!existsSync(note)) return false
    const until = statSync(note).mtimeMs + (noteOfCopy(folder).aside ? LAST_WRITES_MS : 2 * ALIVE_MS)
    const below = readdirSync(folder, { recursive: true, withFileTypes: true })
    // Of a folder that was moved here as a whole, only its own time has changed.
    const paths = [folder, ...below.map(({ parentPath, name }) => join(parentPath, name))]
    return !paths.some(path => touchedAt(path) > until)
  } catch {
    return false
  }
}

/** Nobody takes up part of a copy as a whole one: what is missing would be deleted for everybody. */
export function halfMadeRefusal(folder: string): string | undefined {
  if (!hasDot(folder) || !isHalfMade(folder)) return undefined
  return `the copy in ${plainLine(folder)} is still on its way, or was cut short: getting it once more goes on from there`
}

const noteOfCopy = (folder: string): Note => (hasDot(folder) ? readNote(folder) : {})

/** A file that was moved here keeps the time of its text. */
function touchedAt(path: string): number {
  const { mtimeMs, ctimeMs } = lstatSync(path)
  return Math.max(mtimeMs, ctimeMs)
}

function readNote(folder: string): Note {
  try {
    const { aside, repository } = readFields(arrivingAt(folder))
    return typeof aside === 'string' && typeof repository === 'string' ? { aside, repository } : {}
  } catch {
    // Its own folder cannot be made.
    return {}
  }
}

function writeNote(folder: string, note: Note): void {
  try {
    replaceFile(arrivingAt(folder), JSON.stringify(note), { flush: false })
  } catch {}
}

/** Written anew, it would be empty for a moment, and on a full disk from then on. */
function touchNote(folder: string): void {
  try {
    utimesSync(arrivingAt(folder), new Date(), new Date())
  } catch {}
}
