import { resolve } from 'node:path'
import { type ProjectRuntime, runtimeOf, waitForCycleSlot } from './runtime.ts'
import { CYCLE_LOCKED, underSaveLock } from './save-lock.ts'

const WAIT_MS = 1_800_000

/**
 * Runs a step that moves a copy's files or its place in the history while nobody else does, or saves the copy, in this
 * process or another. No answer when the copy was not to be had in time.
 */
export async function holdingCopy<Answer extends object>(
  root: string,
  step: (project: ProjectRuntime) => Promise<Answer>,
  waitMs = WAIT_MS,
): Promise<Answer | undefined> {
  const folder = resolve(root)
  if (!(await waitForCycleSlot(folder, waitMs))) return undefined
  const project = runtimeOf(folder)
  project.busy = true
  try {
    const answer = await underSaveLock(folder, () => step(project), waitMs)
    return answer === CYCLE_LOCKED ? undefined : answer
  } finally {
    project.busy = false
  }
}
