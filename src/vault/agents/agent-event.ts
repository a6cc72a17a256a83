import { canCarry } from '../plovertack/answer-form.ts'
import { traitsById } from '../plovertack/harness.ts'
import { type HookEvent, parseEvent } from '../plovertack/hook-event.ts'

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

/** What an AI agent says of its work: what it is about, the step it is at, its plan and its latest turn. */
export type AgentWork = {
  title?: string
  step?: string
  stepAt?: number
  /** `now` is the item in progress. */
  plan?: { now?: string } & Record<string, unknown>
  turnAt?: number
  turnEndAt?: number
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
