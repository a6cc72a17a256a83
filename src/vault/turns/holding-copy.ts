import { resolve } from 'node:path'
import { isTaken, type ProjectRuntime, runtime, runtimeOf, waitForCycleSlot } from './runtime.ts'
import { CYCLE_LOCKED, underSaveLock } from './save-lock.ts'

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
