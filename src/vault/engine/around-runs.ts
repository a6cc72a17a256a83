import { cloneDestination } from './clone-destination.ts'
import { announceMoved } from './history-moved.ts'
import { type KelmResult, notRun } from './kelm-result.ts'
import { merges, movesFiles, type Verb, verbOf } from './verbs.ts'

export type EngineRun = Verb & {
  root: string
  args: readonly string[]
  offline: boolean
  /** The copy the run works on: what a clone writes, else the root. */
  copy: string
}

const SYNC_OR_CLONE = new Set(['sync', 'clone'])
const TRANSFERS = new Set(['sync', 'clone', 'push'])

/**
 * What happens around an engine run, in this order, with the runs that each step concerns. The `before` parts run down
 * the list before the engine does, all other parts run down the list after it.
 */
const STEPS = {
  swaps: movesFiles,
  secrets: movesFiles,
  'superposition record': merges,
  'synced mark': merges,
  'linked push': run => !run.offline && run.verb === 'push',
  links: run => !run.offline && SYNC_OR_CLONE.has(run.verb),
  tags: run => !run.offline && TRANSFERS.has(run.verb),
  'own versions': run => !run.offline && SYNC_OR_CLONE.has(run.verb),
  'history moved': () => true,
  'piece index': () => true,
} satisfies Record<string, (run: EngineRun) => boolean>

export type StepName = keyof typeof STEPS

/** A step's work. What `before` answers is handed to the parts that follow the run. */
export type AroundRun<Kept = unknown> = {
  before?(run: EngineRun): Promise<Kept> | Kept
  /** However the run ended, also when the `before` of a later step failed. */
  always?(run: EngineRun, kept: Kept): Promise<void> | void
  succeeded?(run: EngineRun, result: KelmResult, kept: Kept): Promise<void> | void
  failed?(run: EngineRun, result: KelmResult, kept: Kept): Promise<void> | void
}

const OWN: [StepName, AroundRun][] = [['history moved', { succeeded: run => announceMoved(run.root, run.args) }]]
const joined = new Map(OWN)

/** Gives a step its work. Called once for each step when the program starts. */
export function joinAroundRuns<Kept>(step: StepName, work: AroundRun<Kept>): void {
  joined.set(step, work as AroundRun)
}

/** Makes an engine run with everything that belongs around it. A step that fails before the run keeps it from being made. */
export async function aroundRun(
  root: string,
  args: readonly string[],
  offline: boolean,
  make: () => Promise<KelmResult>,
): Promise<KelmResult> {
  const run = { ...verbOf(args), root, args, offline, copy: cloneDestination(root, args) ?? root }
  const steps = (Object.keys(STEPS) as StepName[])
    .filter(name => joined.has(name) && STEPS[name](run))
    .map(name => ({ name, work: joined.get(name)!, kept: undefined as unknown }))
  const begun: typeof steps = []
  let result: KelmResult
  try {
    for (const step of steps) {
      step.kept = await step.work.before?.(run)
      begun.push(step)
    }
    result = await make()
  } catch (error) {
    result = notRun(error)
  }
  for (const { name, work, kept } of begun) await unhindered(run, name, () => work.always?.(run, kept))
  const ended = result.ok ? 'succeeded' : 'failed'
  for (const { name, work, kept } of steps) await unhindered(run, name, () => work[ended]?.(run, result, kept))
  return result
}

/** The run is made: a step that fails after it changes neither its answer nor the steps that follow. */
async function unhindered(run: EngineRun, step: StepName, work: () => Promise<void> | void): Promise<void> {
  try {
    await work()
  } catch (error) {
    console.error(`[vault] ${run.copy}: ${step} after ${run.verb}: ${error instanceof Error ? error.message : error}`)
  }
}

export function resetForTests(): void {
  joined.clear()
  for (const [step, work] of OWN) joined.set(step, work)
}
