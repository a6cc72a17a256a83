import { randomBytes } from 'node:crypto'
import {
  accessSync,
  closeSync,
  constants,
  existsSync,
  fstatSync,
  lstatSync,
  openSync,
  renameSync,
  rmSync,
  writeSync,
} from 'node:fs'
import { dirname } from 'node:path'
import { isDiskFull, readRegularFile } from './files-and-folders.ts'
import { paced } from './pace.ts'
import { processAlive, thisComputer } from './process-alive.ts'
import { putFirst } from './replace-file.ts'
import { sleepSync } from './sleep-sync.ts'

/** After this long a holder of the short form counts as abandoned. */
const STALE_MS = 30_000
const GIVE_UP_MS = 60_000
const SPIN_MS = 3
/** After this long without a heartbeat a holder of the long form counts as abandoned. */
const HELD_STALE_MS = 60_000
const HEARTBEAT_MS = 10_000
/**
 * How long an old lock is watched before it counts as abandoned, unless its holder is gone. The computer may have slept,
 * or its clock been set, and a holder at work then shows itself: its short step ends, or its long one has a heartbeat.
 */
const WATCH_MS = 1000
const HELD_WATCH_MS = HEARTBEAT_MS + 5000
const POLL_MS = 150
/** Windows also refuses a new lock for the moment in which the last one is deleted, and in folders that are closed to us. */
const PASSING_MS = 3000

/** What a lock file holds; `on` is the computer, or the container on it, where the process has its id. */
type LockHolder = { pid: number; at: number; token: string; on?: string }

type FoundLock = Partial<LockHolder> & { writtenAt: number }

/** A lock that was not had within its wait. */
export class LockNotHad extends Error {
  constructor(file: string, holder: Partial<LockHolder> | undefined) {
    super(`${file}'s lock was held by process ${holder?.pid ?? 'unknown'}`)
    this.name = 'LockNotHad'
  }
}

/** Runs a short synchronous step while `<file>.lock` is held. The file's folder must exist. */
export function withFileLock(file: string, step: () => void): void {
  const lock = `${file}.lock`
  const token = newToken()
  const deadline = performance.now() + GIVE_UP_MS
  const isHopeless = hopeless()
  const judge = judgeOf(STALE_MS, WATCH_MS)
  for (;;) {
    const refused = tryCreate(lock, token)
    if (!refused) break
    if (isHopeless(refused)) throw new Error(whyHopeless(file, refused))
    const found = findLock(lock)
    if (found && judge(found) === 'abandoned' && takeOver(lock, found, token)) continue
    if (performance.now() >= deadline)
      throw new Error(
        `${file}'s lock was not had in ${GIVE_UP_MS / 1000} s (held by process ${found?.pid ?? 'unknown'}): not written`,
      )
    sleepSync(SPIN_MS)
  }
  try {
    step()
  } finally {
    release(lock, token)
  }
}

/**
 * Runs a long step while `<file>.lock` is held, keeping the lock fresh. Throws `LockNotHad` after `waitMs`. In a folder
 * that does not exist the step runs without a lock.
 */
export async function withHeldFileLock<T>(file: string, step: () => Promise<T>, waitMs: number): Promise<T> {
  const lock = `${file}.lock`
  const token = newToken()
  const deadline = performance.now() + waitMs
  const isHopeless = hopeless()
  const judge = judgeOf(HELD_STALE_MS, paced(HELD_WATCH_MS))
  for (;;) {
    const refused = tryCreate(lock, token)
    if (!refused) break
    if (refused === 'ENOENT') return step()
    if (isHopeless(refused)) throw new Error(whyHopeless(file, refused))
    const found = findLock(lock)
    const judged = found && judge(found)
    if (judged === 'abandoned' && takeOver(lock, found!, token)) continue
    if (judged !== 'watched' && performance.now() >= deadline) throw new LockNotHad(file, found)
    await new Promise(resolve => setTimeout(resolve, POLL_MS))
  }
  const heartbeat = setInterval(() => refresh(lock, token), paced(HEARTBEAT_MS)).unref()
  try {
    return await step()
  } finally {
    clearInterval(heartbeat)
    release(lock, token)
  }
}

/** Whether `<file>.lock` was left by a process that was killed in the middle of its step. */
export function isLeftLocked(file: string): boolean {
  const lock = `${file}.lock`
  const found = existsSync(lock) ? findLock(lock) : undefined
  return found !== undefined && isGone(found)
}

function newToken(): string {
  return randomBytes(12).toString('hex')
}

/**
 * Makes the lock this call's; answers the system's error code when it could not. Its holder stands in it from the start: an
 * empty one, left by a process that was killed before it could write, would be waited for.
 */
function tryCreate(lock: string, token: string): string | undefined {
  try {
    if (!existsSync(lock) && putFirst(lock, holderText(token))) return undefined
  } catch (error) {
    if (isDiskFull(error)) throw error
    return codeOf(error)
  }
  return whyClosed(dirname(lock)) ?? 'EEXIST'
}

/** A lock that was left in a folder which only reads by now can't be taken over. */
function whyClosed(folder: string): string | undefined {
  try {
    accessSync(folder, constants.W_OK)
    return undefined
  } catch (error) {
    return codeOf(error)
  }
}

function codeOf(error: unknown): string {
  return (error as NodeJS.ErrnoException).code ?? 'unknown'
}

/** Tells for one wait whether going on with it won't help. */
function hopeless(): (refused: string) => boolean {
  const passingMs = process.platform === 'win32' ? paced(PASSING_MS) : 0
  let closedSince: number | undefined
  return refused => {
    if (refused === 'EEXIST') closedSince = undefined
    else closedSince ??= Date.now()
    return refused === 'ENOENT' || (closedSince !== undefined && Date.now() - closedSince >= passingMs)
  }
}

/** For people too: a project on a disk that only reads ends here. */
function whyHopeless(file: string, refused: string): string {
  return `the folder ${dirname(file)} ${refused === 'ENOENT' ? 'does not exist' : `cannot be written to (${refused})`}`
}

function holderText(token: string): string {
  return JSON.stringify({ pid: process.pid, at: Date.now(), token, on: thisComputer() } satisfies LockHolder)
}

function findLock(lock: string): FoundLock | undefined {
  try {
    const stats = lstatSync(lock)
    // No holder makes anything else, such as a link, wherever it leads.
    return stats.isFile() ? { ...holderIn(lock), writtenAt: stats.mtimeMs } : { writtenAt: 0 }
  } catch {
    return undefined
  }
}

/** The holder that a lock file names; nothing when it cannot be read, as after a crash while it was written. */
function holderIn(lock: string): Partial<LockHolder> {
  try {
    const { pid, at, token, on } = JSON.parse(readRegularFile(lock).toString()) as Record<string, unknown>
    return {
      ...(Number.isInteger(pid) && { pid: pid as number }),
      ...(typeof at === 'number' && { at }),
      ...(typeof token === 'string' && { token }),
      ...(typeof on === 'string' && { on }),
    }
  } catch {
    return {}
  }
}

/** Judges the lock that one wait meets, again and again. */
function judgeOf(staleMs: number, watchMs: number): (found: FoundLock) => 'held' | 'watched' | 'abandoned' {
  let watched: FoundLock | undefined
  let since = 0
  return found => {
    if (isGone(found)) return 'abandoned'
    // A time to come tells nothing, either.
    if (Math.abs(Date.now() - (isNamed(found) ? (found.at ?? 0) : found.writtenAt)) <= staleMs) return 'held'
    if (!watched || !isSame(watched, found)) {
      const isAtWork = watched !== undefined && watched.token === found.token
      watched = found
      since = performance.now()
      if (isAtWork) return 'held'
    }
    return performance.now() - since < watchMs ? 'watched' : 'abandoned'
  }
}

function isGone({ on, pid }: FoundLock): boolean {
  const isHere = on === undefined || on === thisComputer()
  return isHere && pid !== undefined && pid !== process.pid && !processAlive(pid)
}

function isSame(one: FoundLock, other: FoundLock | undefined): boolean {
  return other?.token === one.token && other?.at === one.at && (isNamed(one) || other?.writtenAt === one.writtenAt)
}

function isNamed(holder: Partial<LockHolder>): boolean {
  return holder.pid !== undefined || holder.at !== undefined || holder.token !== undefined
}

/** Removes an abandoned lock, unless somebody replaced it since it was read. False when it could not be touched. */
function takeOver(lock: string, found: FoundLock, token: string): boolean {
  const aside = `${lock}.${token}`
  try {
    renameSync(lock, aside)
  } catch {
    return false
  }
  if (isSame(found, findLock(aside))) remove(aside)
  else putBack(aside, lock)
  return true
}

function putBack(aside: string, lock: string): void {
  try {
    renameSync(aside, lock)
  } catch {
    remove(aside)
  }
}

/** What a program holds open for a moment stays; nobody waits for it. */
function remove(aside: string): void {
  try {
    rmSync(aside, { force: true, recursive: true })
  } catch {}
}

/** Over the old text, which needs no room: emptied first, on a full disk it would be nobody's, and others would take it over. */
function refresh(lock: string, token: string): void {
  try {
    if (holderIn(lock).token !== token) return
    const file = openSync(lock, 'r+')
    try {
      writeSync(file, holderText(token).padEnd(fstatSync(file).size), 0)
    } finally {
      closeSync(file)
    }
  } catch {}
}

function release(lock: string, token: string): void {
  try {
    if (holderIn(lock).token === token) rmSync(lock, { force: true })
  } catch {}
}
