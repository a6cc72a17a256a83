import { resolve } from 'node:path'
import { asFields } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { agentName } from '../../install/agent-names.ts'
import { keptNumberOf, readKeptNumbers } from '../../install/kept-agent-numbers.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { askService, findService } from '../service-calls/ask-service.ts'
import type { AgentSession } from './agent-event.ts'

const SAY_MS = 3000
const RUN_MS = 5000

/** An agent's session with the name and number that others see. */
export type NamedSession = AgentSession & { name: string; number?: number }

type AgentSaid =
  | { ok: true; running: true; session: NamedSession | null }
  | { ok: true; running: false }
  | (Refused & { running: boolean })

/** Tells the background service that an agent's MCP session began, did something or ended. */
export async function agentSay(
  kind: 'start' | 'tool' | 'end',
  options: { client?: string; session?: string; cwd?: string } = {},
): Promise<AgentSaid> {
  const client = (options.client ?? process.env.VELLORAN_MCP_CLIENT ?? '').trim()
  const session = (options.session ?? process.env.VELLORAN_MCP_SESSION ?? '').trim()
  if (!client || !session) {
    return {
      ...refused('no MCP client or session to say (VELLORAN_MCP_CLIENT, VELLORAN_MCP_SESSION)'),
      running: false,
    }
  }
  const service = await runningService()
  if (!service) return { ok: true, running: false }
  const said = { client, session, cwd: resolve(options.cwd ?? '.'), kind }
  const answer = await askService(service.file, 'POST', '/v1/agent', said, SAY_MS)
  if (answer?.status !== 200) {
    return { ...refused(`the service answered ${answer?.status ?? 'nothing'}`), running: true }
  }
  const heard = asFields(answer.json).session as AgentSession | null | undefined
  return { ok: true, running: true, session: heard ? named(heard) : null }
}

/** The agents at work on this machine, the one heard last first. */
export async function agentSessions(): Promise<{ ok: true; running: boolean; sessions: NamedSession[] }> {
  const service = await runningService()
  if (!service) return { ok: true, running: false, sessions: [] }
  const numbers = readKeptNumbers()
  const { sessions } = asFields(service.status)
  const listed = (Array.isArray(sessions) ? (sessions as AgentSession[]) : []).toSorted((a, b) => b.at - a.at)
  return {
    ok: true,
    running: true,
    sessions: listed.map(session => {
      const number = keptNumberOf(session.client, session.session, session.cwd, numbers)
      return { ...named(session), ...(number !== null && { number }) }
    }),
  }
}

/** What a session did in its last hours, as the background service reads it from the agent's own notes. */
export async function agentRun(client: string, session: string): Promise<{ ok: boolean } & Record<string, unknown>> {
  const service = await runningService()
  if (!service) return refused('the service is not running')
  const query = new URLSearchParams({ client, session })
  const answer = await askService(service.file, 'GET', `/v1/agent-run?${query}`, undefined, RUN_MS)
  return answer ? { ok: false, ...asFields(answer.json) } : refused('the service did not answer')
}

function named(session: AgentSession): NamedSession {
  return { ...session, name: agentName(session.client, session.session) }
}

function runningService() {
  return findService(vaultHost().userDataDir()).catch(() => null)
}
