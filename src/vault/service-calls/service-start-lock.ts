import { randomBytes } from 'node:crypto'
import { constants, copyFileSync, linkSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fieldsOf } from '../../base/json-of.ts'
import { readableText } from '../../base/readable-text.ts'
import { isRecent } from '../../base/times.ts'
import { readServiceFile, runsService, serviceAlive } from './ask-service.ts'

export const SERVICE_LOCK = 'engine-service.lock'
/** How long a starter may take until the service has announced itself. */
const LOCK_GRACE_MS = 60_000
const ATTEMPTS = 2

type StartLock = { file: string; token: string }
type Holder = { pid: number; at: number }

/** Takes the right to start the service of a data folder; throws when one runs or is starting. */
export function takeStartLock(folder: string): StartLock {
  mkdirSync(folder, { recursive: true })
  const file = join(folder, SERVICE_LOCK)
  const token = randomBytes(16).toString('hex')
  // Written whole under a name of its own first, so that nobody meets a lock without its holder.
  const own = `${file}.${token}`
  try {
    writeFileSync(own, JSON.stringify({ pid: process.pid, token, at: Date.now() }), { mode: 0o600, flag: 'wx' })
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      if (placeLock(own, file)) return { file, token }
      const found = readableText(file)
      refuseWhenHeld(folder, holderIn(found))
      removeStale(file, found, `${own}.stale`)
    }
  } finally {
    rmSync(own, { force: true })
  }
  throw new Error("the service's start lock could not be taken")
}

/** Gives the lock back, unless another starter has taken it over. */
export function releaseStartLock(lock: StartLock): void {
  try {
    if (JSON.parse(readFileSync(lock.file, 'utf8')).token === lock.token) rmSync(lock.file, { force: true })
  } catch {}
}

function placeLock(own: string, file: string): boolean {
  try {
    linkSync(own, file)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
  }
  // A file system without hard links still makes a file exclusively.
  try {
    copyFileSync(own, file, constants.COPYFILE_EXCL)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}

function refuseWhenHeld(folder: string, holder: Holder | undefined): void {
  // In a container that starts again the same ids are given again, also this process's own.
  if (!holder || holder.pid === process.pid || !serviceAlive({ pid: holder.pid, startedAt: holder.at })) return
  const running = `the service is already running (process ${holder.pid}`
  if (readServiceFile(folder)?.pid === holder.pid && runsService(holder.pid, true) !== false)
    throw new Error(`${running})`)
  if (isRecent(holder.at, LOCK_GRACE_MS)) throw new Error(`${running}, starting)`)
}

/** Moves the lock away and looks again: another starter may have put its own there since it was judged. */
function removeStale(file: string, judged: string | undefined, aside: string): void {
  try {
    renameSync(file, aside)
    if (readableText(aside) === judged) rmSync(aside, { force: true })
    else renameSync(aside, file)
  } catch {}
}

function holderIn(text: string | undefined): Holder | undefined {
  const { pid, at } = fieldsOf(text ?? '')
  return Number.isInteger(pid) && Number(pid) > 0 ? { pid: Number(pid), at: Number(at) || 0 } : undefined
}
