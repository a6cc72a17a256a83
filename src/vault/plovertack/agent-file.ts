import { isUtf8 } from 'node:buffer'
import {
  accessSync,
  chmodSync,
  chownSync,
  constants,
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname, resolve } from 'node:path'
import { flushToDiskSync } from '../../base/flush-to-disk.ts'
import { renameOver } from '../../base/replace-file.ts'

const EDIT_TRIES = 20

/** What the edit that is under way knows of the files it has read. */
let known: Map<string, string | undefined> | undefined

class ChangedMeanwhile extends Error {}

/** Makes an edit of agents' files, anew when somebody else writes one of them meanwhile: their change would be lost. */
export function editAgentFiles<Result>(edit: () => Result): Result {
  for (let attempt = 1; ; attempt++) {
    known = new Map()
    try {
      return edit()
    } catch (error) {
      if (!(error instanceof ChangedMeanwhile) || attempt === EDIT_TRIES) throw error
    } finally {
      known = undefined
    }
  }
}

/** The same text as before, or the edit begins anew. */
function checkUnchanged(path: string, text: string | undefined): void {
  if (known?.has(path) && known.get(path) !== text) throw new ChangedMeanwhile(`${path} is being written by its agent`)
}

/**
 * The file's text, or nothing when there is no such file. Throws for one that is not UTF-8: written back, it would have
 * lost each letter that can't be read. Throws for a pipe, whose end never comes, and for a device such as /dev/null,
 * to which people link what is to stay empty: a file would replace it.
 */
export function readText(path: string): string | undefined {
  const text = textAt(path)
  checkUnchanged(path, text)
  known?.set(path, text)
  return text
}

function textAt(path: string): string | undefined {
  let bytes: Buffer
  try {
    if (!statSync(path).isFile()) throw new Error(`${path} is no ordinary file: left as it is`)
    bytes = readFileSync(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
  if (!isUtf8(bytes)) throw new Error(`${path} is not written in UTF-8: left as it is`)
  return bytes.toString('utf8')
}

export type WriteOptions = {
  /** For a file that holds a key: nobody but its owner may read it from now on. */
  ownerOnly?: boolean
  /** The end of the temporary file's name. */
  temporaryEnd?: string
  rename?(from: string, to: string): void
}

/**
 * Replaces an agent's file whole, so that the agent never reads a part of it. The file keeps its owner and permissions,
 * and a symbolic link stays one: the file it points to is replaced. Throws for a file that this person may not write.
 */
export function writeAtomic(path: string, text: string, options: WriteOptions = {}): void {
  const landing = landingPath(path)
  mkdirSync(dirname(landing), { recursive: true })
  // To replace it only its folder must be open.
  if (existsSync(landing)) accessSync(landing, constants.W_OK)
  const mode = modeAfter(landing, options.ownerOnly)
  const temporary = landing + (options.temporaryEnd ?? `.plovertack-${process.pid}.tmp`)
  // One left by a process that crashed may be open to others.
  rmSync(temporary, { force: true })
  try {
    writeFileSync(temporary, text, { flag: 'wx', ...(mode !== undefined && { mode }) })
    flushToDiskSync(temporary)
    if (process.getuid?.() === 0) giveToOwner(temporary, landing)
    // The process's creation mask may have narrowed them.
    if (mode !== undefined) chmodSync(temporary, mode)
    if (known?.has(path)) checkUnchanged(path, textAt(path))
    ;(options.rename ?? patientRename)(temporary, landing)
    known?.set(path, text)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/** Run by the administrator in somebody's home, we would lock the agent out of its own settings. */
function giveToOwner(temporary: string, landing: string): void {
  const { uid, gid } = statSync(existsSync(landing) ? landing : dirname(landing))
  if (uid !== 0) chownSync(temporary, uid, gid)
}

/** Takes the rights of everybody but the owner from a file that holds a key. */
export function closeToOthers(path: string): void {
  const mode = statSync(path).mode
  if (process.platform !== 'win32' && mode & 0o077) chmodSync(path, mode & 0o700)
}

/** Deletes a file, or a folder with all that is in it. False when there was nothing. */
export function removeFile(path: string): boolean {
  if (!existsSync(path)) return false
  rmSync(path, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 })
  known?.delete(path)
  return true
}

function landingPath(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    // A link whose target is still to come stays a link too.
    return isLink(path) ? resolve(realpathSync(dirname(path)), readlinkSync(path)) : path
  }
}

function isLink(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false
}

function modeAfter(path: string, ownerOnly = false): number | undefined {
  const old = statSync(path, { throwIfNoEntry: false })
  if (!old) return ownerOnly ? 0o600 : undefined
  return old.mode & (ownerOnly ? 0o700 : 0o777)
}

const RENAME_TRIES = 21
const RENAME_WAIT_MS = 50

/** Windows refuses to replace a file while somebody reads it. */
function patientRename(from: string, to: string): void {
  renameOver(from, to, process.platform === 'win32' ? RENAME_TRIES : 1, RENAME_WAIT_MS)
}
