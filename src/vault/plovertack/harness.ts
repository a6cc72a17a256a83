import type { Agent, AgentHooks, HarnessContext, HarnessEvent, HookKind, Shell } from '../../install/agents/agent.ts'
import { HOOKED_AGENTS } from '../../install/agents/agents.ts'

export type { HarnessEvent, HookKind, Shell }

/** What there is to know of an agent without touching its files. */
export type HarnessTraits = Pick<Agent, 'id' | 'name'> &
  Omit<AgentHooks, 'events' | 'matchers'> & { events: readonly HarnessEvent[] }

/** Every agent in the order in which operations visit them. */
const HARNESS_TRAITS: readonly HarnessTraits[] = HOOKED_AGENTS.map(({ id, name, hooks }) => {
  const { events, matchers = {}, ...traits } = hooks
  const listed = Object.entries(events).map(([theirs, ours]): HarnessEvent => {
    const matcher = matchers[theirs]
    return matcher ? { theirs, ours, matcher } : { theirs, ours }
  })
  return { id, name, events: listed, ...traits }
})

/** What is known of an agent, if there is one of this id. */
export function traitsById(id: string): HarnessTraits | undefined {
  return HARNESS_TRAITS.find(traits => traits.id === id)
}

/** The same for an id that this library itself names. */
export function traitsOf(id: string): HarnessTraits {
  const traits = traitsById(id)
  if (!traits) throw new Error(`plovertack: no agent is called ${id}`)
  return traits
}

export function isHarnessId(id: string): boolean {
  return traitsById(id) !== undefined
}

/** The agent's event of this name, in any letter case. */
export function eventNamed(traits: HarnessTraits | undefined, name: string): HarnessEvent | undefined {
  return traits?.events.find(event => event.theirs.toLowerCase() === name.toLowerCase())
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

/** By what our own entries are known again: a word in each command line, a part of each address. */
export type Marks = { mark: string; urlMark?: string }

export const DEFAULT_MARK = '--plovertack'

const MARK = /^--[A-Za-z0-9][A-Za-z0-9_-]{4,}$/
const TOO_COMMON = new Set(['--true', '--false', '--hooks', '--command'])

/** The mark itself. Throws for one that other people's entries could hold too. */
export function checkMark(mark: string): string {
  if (MARK.test(mark) && !TOO_COMMON.has(mark.toLowerCase())) return mark
  throw new Error(
    `plovertack: "${mark}" cannot be a mark: use -- and a word of five or more letters, digits, dashes or underscores that names your tool, like --mytool-hook`,
  )
}

export function markOf(target: { mark?: string }): string {
  return target.mark ?? DEFAULT_MARK
}

/** The name of files, groups and folders that are wholly ours. */
export function markName(mark: string): string {
  return mark.replace(/^-+/, '').replace(/[^A-Za-z0-9_-]/g, '-') || 'plovertack'
}

/** Whether the text holds the mark as a word of its own. */
export function holds(text: string, mark: string): boolean {
  const word = /[A-Za-z0-9_-]/
  for (let at = text.indexOf(mark); at >= 0; at = text.indexOf(mark, at + 1))
    if (!word.test(text[at - 1] ?? '') && !word.test(text[at + mark.length] ?? '')) return true
  return false
}

/** Whether the text holds an address of ours, which ends with a key, the agent and its event. Others' may begin as ours do. */
export function holdsAddress(text: string, urlMark: string): boolean {
  const addresses = text.match(/http:\/\/127\.0\.0\.1:\d+\/[^"\s]*/g) ?? []
  return addresses.some(address => {
    const { pathname } = new URL(address)
    const [, agent = '', event, ...more] = pathname.slice(urlMark.length).split('/')
    return pathname.startsWith(urlMark) && isHarnessId(agent) && !!event && more.length === 0
  })
}
