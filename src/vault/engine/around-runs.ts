import type { KelmResult } from './kelm-result.ts'
import type { Verb } from './verbs.ts'

/**
 * What happens around an engine run, in this order. `before` parts run down the list before the engine does, all
 * other parts run down the list after it.
 */
export const STEPS = [
  'swaps',
  'superposition record',
  'synced mark',
  'linked push',
  'links',
  'tags',
  'own versions',
  'history moved',
  'piece index',
] as const

export type StepName = (typeof STEPS)[number]

export type EngineRun = Verb & { root: string; args: readonly string[]; offline: boolean }

export type AroundRun<Kept = unknown> = {
  /** Its answer is handed to the parts that follow the run. */
  before?(run: EngineRun): Promise<Kept> | Kept
  /** However the run ended, also when a later `before` failed. */
  always?(run: EngineRun, kept: Kept): Promise<void> | void
  succeeded?(run: EngineRun, result: KelmResult, kept: Kept): Promise<void> | void
  failed?(run: EngineRun, result: KelmResult, kept: Kept): Promise<void> | void
}

const joined = new Map<StepName, AroundRun>()

/** Gives a step its work. Called once for each step when the program starts. */
export function joinAroundRuns<Kept>(step: StepName, work: AroundRun<Kept>): void {
  joined.set(step, work as AroundRun)
}

export function resetForTests(): void {
  joined.clear()
}
