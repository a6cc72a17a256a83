import { asFields } from '../../src/base/json-of.ts'
import { type Cloud, now } from './cloud-context.ts'
import { text } from './http/answer.ts'
import { noteSeen } from './state/seen-agents.ts'

/** Who an agent says it is, in what it writes. */
type AgentWords = { client: string; session?: string; name: string; model?: string }

export function agentWords(said: unknown): AgentWords {
  const { client, session, name, model } = asFields(said)
  return {
    client: text(client),
    ...(text(session) && { session: text(session) }),
    name: text(name) || text(client) || 'agent',
    ...(text(model) && { model: text(model) }),
  }
}

/** Remembers when an agent was last heard of in a project. */
export function noteAgent(cloud: Cloud, project: string, { client, name, model }: AgentWords, what: string): void {
  const by = { ...(client && { client }), ...(model !== undefined && { model }) }
  noteSeen(cloud.state, project, { name, at: now(cloud), ...by, what })
}
