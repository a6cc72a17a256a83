import { canCarry, DEFAULT_CAP, type HookAnswer, shape } from '../plovertack/answer-form.ts'
import { traitsById } from '../plovertack/harness.ts'
import { type HookEvent, parseEvent } from '../plovertack/hook-event.ts'
import type { AgentWork } from '../rules/agent-work.ts'

/** An agent's event, with the agent that told it. */
export type AgentEvent = HookEvent & { client: string }

/** What an agent sent to its hook; null when it is nothing to hear. */
export function normalize(client: string, eventName: string, payload: unknown): AgentEvent | null {
  const event = parseEvent(client, eventName, payload)
  if (!event) return null
  const { transcript, ...rest } = event
  return { ...rest, client, ...(transcript && /\.jsonl$/i.test(transcript) && { transcript }) }
}

/** Whether the agent passes text on to its model at this event. */
export function carriesContext({ harness, kind, event }: HookEvent): boolean {
  return canCarry(harness, kind, event)
}

/** Whether the agent reads what its hook prints at this event: text for its model, or at the end a message for the person. */
export function readsAnswer(event: HookEvent): boolean {
  return carriesContext(event) || (event.kind === 'end' && traitsById(event.harness)?.messages === true)
}

/** The answer as that agent reads it. */
export function shaped(event: HookEvent, answer: HookAnswer): string {
  return shape(event, answer, { cap: HOOK_TEXT_CAP })
}

/** The most characters of context in one answer. */
export const HOOK_TEXT_CAP = DEFAULT_CAP

/** Kept free for the line that tells what was left out. */
const REST = 200

/**
 * A head and the lines below it, as many as an answer takes; `more` tells how to read the others. The `fresh` ones stand
 * last, and have room first from the last one on: no long thread hides a warning. A line may hold names of any length
 * that others gave: one that is too long hides none of those after it.
 */
export function capped(head: string, lines: string[], more: string, fresh: string[] = []): string {
  const count = lines.length + fresh.length
  if (count === 0) return ''
  let room = HOOK_TEXT_CAP - REST - head.length - 1
  const fits = ({ length }: string) => {
    if (length + 1 > room) return false
    room -= length + 1
    return true
  }
  const last = fresh.toReversed().filter(fits).toReversed()
  const taken = [...lines.filter(fits), ...last]
  const left = count - taken.length
  return [head, ...taken, ...(left > 0 ? [`(${left} more not shown: ${more})`] : [])].join('\n')
}

/** One live session of an AI agent on this machine. */
export type AgentSession = {
  session: string
  client: string
  /** The folder the agent works in. */
  cwd: string
  status: 'running' | 'waiting' | 'done'
  /** Files the session edited, in the order of their first edit. */
  files: string[]
  startedAt: number
  /** When the service last heard it. */
  at: number
  /** What the agent told the person it waits for. */
  note?: string
  model?: string
  work?: AgentWork
  /** It is known only through its MCP calls. */
  via?: 'mcp'
}

/** The files that a session's events named. */
export type SessionFiles = {
  touched: string[]
  /** The latest lines that it was told. */
  told?: string[]
  /** The same of its helpers, by their ids. They touch files for it, but what one of them hears it has not heard. */
  subagents?: Map<string, SessionFiles>
}

/** What an answer to an agent's hook is built from, beside the event. */
export type HookContext = {
  /** Copies of every other live session. */
  sessions: AgentSession[]
  /** This session's own record, by which its project's news know how far it has heard them. */
  own?: SessionFiles | undefined
  /** How often a heard project's bell has rung, by its folder; only the background service hears them. */
  rings?: ((root: string) => number) | undefined
  /** The event names a file that this client had not touched before. */
  firstTouch?: boolean
}
