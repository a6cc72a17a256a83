import {
  chmodSync,
  constants,
  copyFileSync,
  linkSync,
  lstatSync,
  mkdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { rename } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { entriesOf, isDiskFull } from './files-and-folders.ts'
import { flushToDiskSync } from './flush-to-disk.ts'
import { processAlive } from './process-alive.ts'
import { sleepSync } from './sleep-sync.ts'

export const RENAME_TRIES = 10
const RENAME_WAIT_MS = 15
const FOLDER_TRIES = 200

export type Replacing = {
  mode?: number
  /** Where the new content is written first, on the same drive; without it that is beside the file. */
  temporary?: string
  /** False for what is made again when it is lost: it spares the wait for the disk. */
  flush?: boolean
}

/**
 * Writes a file whole: readers meet the old content or the new one, never a part, and so they do after a power cut. The
 * folder must exist. Throws when the file could not be replaced; the old content then still stands.
 */
export function replaceFile(file: string, content: string | Uint8Array, options: Replacing = {}): void {
  const { temporary = temporaryFor(file), mode, flush = true } = options
  try {
    // One left by a process that crashed may be open to others, and a link of that name would lead elsewhere.
    rmSync(temporary, { force: true })
    writeFileSync(temporary, content, { flag: 'wx', mode })
    if (flush) flushToDiskSync(temporary)
    renameOver(temporary, file)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

const temporaryFor = (file: string) => `${file}.${process.pid}.tmp`

/** Writes a file whole unless there is one; false when there was. */
export function putFirst(file: string, content: string, mode?: number): boolean {
  const temporary = temporaryFor(file)
  try {
    rmSync(temporary, { force: true })
    writeFileSync(temporary, content, { flag: 'wx', mode })
    return isLinked(temporary, file) || isCopied(temporary, file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  } finally {
    rmSync(temporary, { force: true })
  }
}

/** False where the disk knows no second names. */
function isLinked(from: string, to: string): boolean {
  try {
    linkSync(from, to)
    return true
  } catch (error) {
    if (['EEXIST', 'ENOENT'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
    return false
  }
}

function isCopied(from: string, to: string): boolean {
  copyFileSync(from, to, constants.COPYFILE_EXCL)
  return true
}

/** Removes what processes were writing beside the files of a folder when they were killed: a file may have held secrets since. */
export function dropLeftTemporaries(folder: string): void {
  for (const { name } of entriesOf(folder)) {
    const pid = Number(/\.(\d+)(?:\.[0-9a-f]+)?\.tmp$/.exec(name)?.[1])
    if (!(pid > 0) || processAlive(pid)) continue
    try {
      rmSync(join(folder, name), { force: true })
    } catch {
      // Whoever can write there removes it.
    }
  }
}

/**
 * Writes a file whole, and in place where it cannot be replaced, which throws when that fails too. On a full disk the
 * old content stays: begun in place, the new one might lack the room.
 */
export function replaceOrOverwrite(file: string, content: string | Uint8Array, options: Replacing = {}): void {
  try {
    replaceFile(file, content, options)
  } catch (error) {
    // In a folder that somebody sent, a link would lead to any file of the person's.
    if (isDiskFull(error) || lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink()) throw error
    writeFileSync(file, content, { mode: options.mode })
  }
}

/** Moves a folder that was written just now, which Windows refuses for as long as a virus scanner reads in it. */
export function moveFolder(from: string, to: string): void {
  renameOver(from, to, folderTries())
}

/** The same without holding up the process meanwhile. */
export async function moveFolderInTime(from: string, to: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(from, to)
    } catch (error) {
      if (attempt >= folderTries() || !isHeld(error)) throw error
      await wait(RENAME_WAIT_MS)
    }
  }
}

const folderTries = () => (process.platform === 'win32' ? FOLDER_TRIES : 1)

/** Renames over an existing file, waiting out the moments in which Windows refuses because somebody reads it. */
export function renameOver(from: string, to: string, tries = RENAME_TRIES, waitMs = RENAME_WAIT_MS): void {
  for (let attempt = 1; ; attempt++) {
    try {
      renameOnce(from, to)
      return
    } catch (error) {
      if (attempt >= tries || !isHeld(error)) throw error
      sleepSync(waitMs)
    }
  }
}

/** Windows also refuses to put anything in the place of a file that is only to be read. */
function renameOnce(from: string, to: string): void {
  try {
    renameSync(from, to)
  } catch (error) {
    const mode = isHeld(error) ? statSync(to, { throwIfNoEntry: false })?.mode : undefined
    if (mode === undefined || mode & 0o200) throw error
    chmodSync(to, mode | 0o200)
    try {
      renameSync(from, to)
    } catch (again) {
      chmodSync(to, mode)
      throw again
    }
  }
}

function isHeld(error: unknown): boolean {
  return ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
}

/** Writes a file for its owner alone, with its folder when that is missing. */
export function writeFileAtomic(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true })
  replaceOrOverwrite(file, text, { mode: 0o600 })
}

/** Makes a folder that only its owner can open; an existing one is closed to others. */
export function privateDir(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  if (process.platform !== 'win32' && (statSync(folder).mode & 0o077) !== 0) chmodSync(folder, 0o700)
}

/**
 * Writes a whole file that only its owner can read. The text goes into a new file that takes the old one's place, so
 * that it never lies in a file that was open to others.
 */
export function writePrivate(file: string, text: string, { flush = true } = {}): void {
  privateDir(dirname(file))
  replaceFile(file, text, { mode: 0o600, flush })
}
