import type { AgentWork } from '../rules/agent-work.ts'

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

/** The files that a session's events named, and how far the session has heard its project's news. */
export type SessionFiles = { touched: string[]; seq?: number }
