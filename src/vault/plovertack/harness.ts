import type { HarnessEvent, HookKind, Shell } from '../../install/agents/agent.ts'
import type { HarnessContext } from '../../install/agents/config-folders.ts'
import type { HarnessTraits } from './harness-traits.ts'
import type { Marks } from './own-mark.ts'

export type { HarnessEvent, HarnessTraits, HookKind, Shell }

/** An AI agent, and how our hooks come into its own configuration and out of it again. */
export type Harness = HarnessTraits & {
  file(context: HarnessContext, mark: string): string
  present(context: HarnessContext): boolean
  install(context: HarnessContext, target: HookTarget): HookOutcome
  remove(context: HarnessContext, marks: Marks): HookOutcome
  installed(context: HarnessContext, marks: Marks): boolean
  /** Whether the agent's own settings keep it from running any hook. */
  switchedOff?(context: HarnessContext): boolean
  /** Whether the person has let the agent run our hooks, where it asks for that. */
  approval?(context: HarnessContext, marks: Marks): Approval
}

export type Approval = 'approved' | 'pending'

/** What an installation writes. */
export type HookTarget = {
  /** The program and its first arguments; the agent's id, its event and the mark follow them. */
  command: string[]
  /** The address for an event of an agent that takes addresses; without one the event gets a command. */
  http?(harness: string, event: string): string | undefined
  mark?: string
  urlMark?: string
  /** In seconds. */
  timeout?: { start?: number; other?: number }
}

export type HookOutcome = {
  harness: string
  name: string
  file: string
  outcome: 'absent' | 'skipped' | 'kept' | 'written' | 'removed' | 'failed'
  mode?: 'command' | 'http'
  note?: string
  approval?: Approval
}

export function outcomeOf(
  harness: { id: string; name: string },
  file: string,
  outcome: HookOutcome['outcome'],
  more: Pick<HookOutcome, 'mode' | 'note'> = {},
): HookOutcome {
  return { harness: harness.id, name: harness.name, file, outcome, ...more }
}

export const NOTHING_OF_OURS = { note: 'nothing of ours' }

/** In seconds. */
export const DEFAULT_TIMEOUT = { start: 30, other: 10 }

/** How many seconds the agent gives our hook at this event. */
export function timeoutFor(target: Pick<HookTarget, 'timeout'>, event: HarnessEvent): number {
  const which = event.ours === 'start' ? 'start' : 'other'
  return target.timeout?.[which] ?? DEFAULT_TIMEOUT[which]
}
