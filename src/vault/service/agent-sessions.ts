import type { AgentSession } from '../agents/agent-session.ts'
import { fine, type RouteAnswer, type RunningService, refusal } from './running-service.ts'

/** What the service's status tells of the agents it has heard. */
export type AgentsHeard = {
  /** Copies of every kept session. */
  sessions: AgentSession[]
  /** How many hook events came in. */
  hooks: number
  /** How many characters of answers went out. */
  hookChars: number
}

export function agentsHeard(_service: RunningService): AgentsHeard {
  return { sessions: [], hooks: 0, hookChars: 0 }
}

/**
 * `POST /v1/hook/<key>/<client>/<event>`: an agent's own HTTP hook, admitted by its key alone. A text is sent as it
 * is, with status 200; anything else is a refusal.
 */
export async function answerHttpHook(
  _service: RunningService,
  _hook: { key: string; client: string; event: string },
  _payload: string,
): Promise<string | RouteAnswer> {
  return refusal(401, "not this machine's hook key")
}

/** `POST /v1/hook-cmd`: an event that the command-line tool passes on. */
export async function answerHookCommand(
  _service: RunningService,
  _body: Record<string, unknown>,
): Promise<RouteAnswer> {
  return fine({ stdout: '' })
}

/** `POST /v1/agent`: a session that is known through its MCP calls. */
export function hearMcpSession(_service: RunningService, _body: Record<string, unknown>): RouteAnswer {
  return refusal(400, 'client, session and cwd')
}
