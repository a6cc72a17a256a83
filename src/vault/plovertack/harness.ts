import type { HarnessContext } from './harness-context.ts'
import type { Marks } from './marks.ts'

/** What happens in an agent, in the words of this library. */
export type HookKind = 'start' | 'prompt' | 'tool' | 'edit' | 'notify' | 'stop' | 'end' | 'model'

/** One event of an agent. The matcher is a pattern of tool names that is written with the entry. */
export type HarnessEvent = { theirs: string; ours: HookKind; matcher?: string }

/** The form in which an agent reads a hook's answer. */
export type AnswerStyle = 'claude' | 'claude-json' | 'copilot' | 'cursor' | 'hermes' | 'antigravity' | 'stdout' | 'none'

/** What reads a command line: a shell, either of two, or the agent itself, which splits it into words. */
export type Shell = 'bash' | 'cmd' | 'powershell' | 'split' | 'win-any'

/** What there is to know of an agent without touching its files. */
export type HarnessTraits = {
  id: string
  name: string
  docs: string
  /** In the order in which their entries are written. */
  events: readonly HarnessEvent[]
  /** The kinds of event at which the agent passes an answer on to its model. */
  carries: readonly HookKind[]
  /** Whether the agent shows an answer's message to the person. */
  messages: boolean
  answer: AnswerStyle
  /** Which payloads tell the model's name. */
  model: 'every' | 'start' | 'switch' | 'none'
  /** How the agent runs a hook on Windows. */
  windowsShell: Shell
  /** How long a hook may take when the session ends, where the agent waits for it less than at other times. */
  endMs?: number
  /** The agent says when its work is done, and mostly nothing when it ends. */
  leavesUnsaid?: true
  /** Whether the agent's settings take addresses in place of commands. */
  http?: true
  /** When the row was last checked, and against what. */
  verified: string
}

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
