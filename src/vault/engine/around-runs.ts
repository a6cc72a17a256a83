import { announceMoved, forgetMovedBy } from './history-moved.ts'
import { type KelmResult, notRun } from './kelm-result.ts'
import { cloneDestination, type Verb, verbOf } from './verbs.ts'

export type EngineRun = Verb & {
  root: string
  args: readonly string[]
  offline: boolean
  /** The copy the run works on: what a clone writes, else the root. */
  copy: string
}

/** What happens around engine runs of some kind. What `before` answers is handed to the parts that follow the run. */
export type AroundRun<Kept = unknown> = {
  name: string
  /** The runs that this step is for. */
  concerns(run: EngineRun): boolean
  before?(run: EngineRun): Promise<Kept> | Kept
  /** However the run ended, also when the `before` of a later step failed. */
  always?(run: EngineRun, kept: Kept): Promise<void> | void
  succeeded?(run: EngineRun, result: KelmResult, kept: Kept): Promise<void> | void
  failed?(run: EngineRun, result: KelmResult, kept: Kept): Promise<void> | void
}

/** Forgets what is remembered of a copy's history, and tells the other processes. Every program has this step. */
export const HISTORY_MOVED: AroundRun = {
  name: 'history moved',
  concerns: () => true,
  succeeded: run => announceMoved(run.root, run.args),
}

let steps: readonly AroundRun[] = [HISTORY_MOVED]

/** A step of the list, whose parts agree on what `before` keeps. */
export function aroundStep<Kept>(step: AroundRun<Kept>): AroundRun {
  return step as AroundRun
}

/**
 * Sets what happens around engine runs, the whole list at once, when the program starts. The `before` parts run down the
 * list before the engine does, all other parts run down the list after it.
 */
export function setAroundRuns(list: readonly AroundRun[]): void {
  steps = list
}

/** Makes an engine run with everything that belongs around it. A step that fails before the run keeps it from being made. */
export async function aroundRun(
  root: string,
  args: readonly string[],
  offline: boolean,
  make: () => Promise<KelmResult>,
): Promise<KelmResult> {
  const run = { ...verbOf(args), root, args, offline, copy: cloneDestination(root, args) ?? root }
  const these = steps.filter(step => step.concerns(run)).map(work => ({ work, kept: undefined as unknown }))
  const begun: typeof these = []
  let result: KelmResult
  try {
    for (const step of these) {
      step.kept = await step.work.before?.(run)
      begun.push(step)
    }
    result = await make()
  } catch (error) {
    result = notRun(error)
  }
  // A failed run too may have moved the copy, and the steps below compare files with the save it stands on now.
  forgetMovedBy(run.copy, run)
  for (const { work, kept } of begun) await unhindered(run, work.name, () => work.always?.(run, kept))
  const ended = result.ok ? 'succeeded' : 'failed'
  for (const { work, kept } of these) await unhindered(run, work.name, () => work[ended]?.(run, result, kept))
  return result
}

/** The run is made: a step that fails after it changes neither its answer nor the steps that follow. */
async function unhindered(run: EngineRun, step: string, work: () => Promise<void> | void): Promise<void> {
  try {
    await work()
  } catch (error) {
    console.error(`[vault] ${run.copy}: ${step} after ${run.verb}: ${error instanceof Error ? error.message : error}`)
  }
}

export function resetForTests(): void {
  steps = [HISTORY_MOVED]
}
