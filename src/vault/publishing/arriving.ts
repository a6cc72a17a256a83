import { createHash } from 'node:crypto'
import { existsSync, lstatSync, mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readFields } from '../../base/json-file.ts'
import { pathKey } from '../../install/path-key.ts'
import { setCloneAside } from '../downloads/partial-downloads.ts'
import { hasDot, vaultDir } from '../engine/vault-paths.ts'
import { dirBytes } from '../history/files-at-saves/dir-bytes.ts'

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
export function noteArrival(folder: string): () => void {
  write(folder, {})
  const alive = setInterval(() => write(folder, read(folder)), ALIVE_MS).unref()
  return () => {
    clearInterval(alive)
    rmSync(arrivingAt(folder), { force: true })
  }
}

/** Notes where a clone goes when it is cut short; answers what takes that back. */
export function noteClone(folder: string, aside: string, repository: string): () => void {
  write(folder, { aside, repository })
  return () => write(folder, {})
}

/** Whether the next clone is to carry on from what lies in a folder. */
export function isToBeCarriedOn(folder: string): boolean {
  return read(folder).aside !== undefined
}

/**
 * Clears a folder of what a killed process left there; a clone is set aside, for the next one to carry on from. False
 * when the folder holds anything else, or when somebody has worked in it since. To be called while the folder is held.
 */
export function leftoverCleared(folder: string): boolean {
  const note = arrivingAt(folder)
  if (!existsSync(note)) return false
  try {
    const { aside, repository } = hasDot(folder) ? read(folder) : {}
    const until = statSync(note).mtimeMs + (aside ? LAST_WRITES_MS : 2 * ALIVE_MS)
    const below = readdirSync(folder, { recursive: true, withFileTypes: true })
    // Of a folder that was moved here as a whole, only its own time has changed.
    const paths = [folder, ...below.map(({ parentPath, name }) => join(parentPath, name))]
    if (paths.some(path => touchedAt(path) > until)) return false
    if (aside && repository) setCloneAside(folder, aside, repository, dirBytes(folder))
    else rmSync(folder, { recursive: true, maxRetries: 5 })
    rmSync(note, { force: true })
    return true
  } catch {
    return false
  }
}

/** A file that was moved here keeps the time of its text. */
function touchedAt(path: string): number {
  const { mtimeMs, ctimeMs } = lstatSync(path)
  return Math.max(mtimeMs, ctimeMs)
}

function read(folder: string): Note {
  try {
    const { aside, repository } = readFields(arrivingAt(folder))
    return typeof aside === 'string' && typeof repository === 'string' ? { aside, repository } : {}
  } catch {
    // Its own folder cannot be made.
    return {}
  }
}

function write(folder: string, note: Note): void {
  try {
    writeFileSync(arrivingAt(folder), JSON.stringify(note))
  } catch {}
}
