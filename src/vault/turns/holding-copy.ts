import { rmSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { LockNotHad, withHeldFileLock } from '../../base/file-lock.ts'
import { forgetShortlyBefore } from '../engine/copy-memos.ts'
import { clearTemporaries, endTurnNotes, isCutShort, saveLockOf, takeUpAll } from './left-behind.ts'
import { beginWait } from './progress.ts'
import { type ProjectRuntime, runtime, runtimeOf } from './runtime.ts'
import { sendingAlone, sendLockOf } from './sending.ts'

/** How long a project is waited for when nothing else is said. */
export const TURN_WAIT_MS = 1_800_000

/** Another operation of this process kept the project for too long. */
export const CYCLE_BUSY = 'busy'

/** Why a copy was not to be had. */
export type NotHad = typeof CYCLE_BUSY | typeof CYCLE_LOCKED

/** Said when it was not. By these the window knows to try again itself, in a moment. */
export const BUSY = 'busy, try again in a moment'
export const BUSY_SAVING = 'busy saving, try again in a moment'
export const STILL_WORKING = 'still working on this project, try again in a moment'
/** Said where its folder was to be moved or deleted. */
export const SAVING_NOW = 'the project is saving right now. Try again in a moment.'

/**
 * Runs a step that moves a copy's files or its place in the history while nobody else does, or saves the copy, in this
 * process or another. No answer when the copy was not to be had in time.
 */
export async function holdingCopy<Answer extends object>(
  root: string,
  step: (project: ProjectRuntime) => Promise<Answer>,
  waitMs = TURN_WAIT_MS,
): Promise<Answer | undefined> {
  const answer = await inTurn(root, project => underSaveLock(root, () => step(project), waitMs), waitMs)
  return answer === CYCLE_BUSY || answer === CYCLE_LOCKED ? undefined : answer
}

/** The same while nobody else sends its saves, either, for whoever takes its folder or history elsewhere, or sends all of it. */
export async function holdingStill<Answer extends object>(
  root: string,
  step: (project: ProjectRuntime) => Promise<Answer>,
  waitMs = TURN_WAIT_MS,
): Promise<Answer | undefined> {
  const held = await sendingAlone(root, async () => ({ answer: await holdingCopy(root, step, waitMs) }), waitMs)
  return held?.answer
}

/**
 * Runs a step while no other operation of this process has the project, at once when none has. Whoever needs the save
 * lock for all of it takes `holdingCopy`; the lock is never taken first, since whoever has it may wait for this turn.
 */
export async function inTurn<Answer>(
  folder: string,
  step: (project: ProjectRuntime) => Promise<Answer>,
  waitMs = TURN_WAIT_MS,
): Promise<Answer | typeof CYCLE_BUSY> {
  const root = resolve(folder)
  // Of several that waited one goes on, since it is marked as soon as it is seen free.
  if (isTaken(runtime.get(root)) && !(await waitForCycleSlot(root, waitMs))) return CYCLE_BUSY
  const project = runtimeOf(root)
  project.busy = true
  try {
    return await step(project)
  } finally {
    project.busy = false
  }
}

const POLL_MS = 250

/** Waits until no operation of this process has the project; false when `waitMs` has passed first. */
export async function waitForCycleSlot(root: string, waitMs = TURN_WAIT_MS): Promise<boolean> {
  const deadline = Date.now() + waitMs
  while (isTaken(runtime.get(root))) {
    if (Date.now() >= deadline) return false
    await new Promise(resolve => setTimeout(resolve, POLL_MS))
  }
  return true
}

/** Whether an operation of this process has the project. */
export function isTaken(entry: ProjectRuntime | undefined): boolean {
  return entry !== undefined && (entry.busy === true || entry.status === 'importing')
}

const SAVE_LOCK_WAIT_MS = 600_000

/** Another process kept the save lock for too long. */
export const CYCLE_LOCKED = 'locked'

/** The folders whose save lock this process holds at the moment. */
const saveLockHeld = new Set<string>()

/**
 * Runs a step while no other process saves the folder. What somebody before left half done there is taken up first. A step
 * inside such a step runs at once: this process doesn't wait for itself.
 */
export async function underSaveLock<T>(
  folder: string,
  step: () => Promise<T>,
  waitMs = SAVE_LOCK_WAIT_MS,
): Promise<T | typeof CYCLE_LOCKED> {
  const root = resolve(folder)
  if (saveLockHeld.has(root)) return step()
  const endWait = beginWait(`another program works on ${basename(root)}: waiting until it is done`)
  // The lock itself tells of it until this process has it.
  const wasCutShort = isCutShort(root)
  const holding = async () => {
    endWait()
    saveLockHeld.add(root)
    // Whoever had the lock before may have moved the copy.
    forgetShortlyBefore(root)
    let hasFailed = true
    try {
      clearTemporaries(root)
      if (wasCutShort || isCutShort(root)) await takeUpAll(root)
      const answer = await step()
      hasFailed = false
      return answer
    } finally {
      endTurnNotes(root, hasFailed)
      saveLockHeld.delete(root)
    }
  }
  try {
    return await withHeldFileLock(saveLockOf(root), holding, waitMs)
  } catch (error) {
    if (error instanceof LockNotHad) return CYCLE_LOCKED
    throw error
  } finally {
    endWait()
  }
}

/** Takes up what was cut short in a copy by having it for a moment; whoever has it now did so. */
export async function takeUpInTurn(root: string): Promise<void> {
  await holdingCopy(root, async () => ({}), 0)
}

/** Gives back the locks that went along with a history as that was moved: everybody would wait there. */
export function dropMovedLocks(history: string): void {
  for (const file of [saveLockOf(''), sendLockOf('')]) rmSync(join(history, `${basename(file)}.lock`), { force: true })
}
