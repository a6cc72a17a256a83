import { agentName } from '../../install/agent-names.ts'
import type { AgentWork } from '../rules/agent-work.ts'
import type { ClaimRecord } from '../team/claims.ts'
import type { AgentEvent } from './agent-event.ts'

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

/** The names under which a session writes. Not every agent tells its commands which of its sessions runs them. */
export function ownNames({ client, session }: AgentEvent, sessions: AgentSession[]): string[] {
  const isAlone = sessions.every(other => other.client !== client)
  return [agentName(client, session), ...(isAlone ? [agentName(client)] : [])]
}

/** The service asks for a person's claims, but the agent's own are "yours" to the agent. */
export function asHeardBy(event: AgentEvent, claim: ClaimRecord, sessions: AgentSession[]): ClaimRecord {
  return { ...claim, mine: claim.kind === 'agent' && ownNames(event, sessions).includes(claim.name ?? '') }
}
