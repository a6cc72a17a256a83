import { agentName } from '../../install/agent-names.ts'
import type { ClaimRecord } from '../team/claims.ts'
import type { AgentEvent } from './agent-event.ts'
import type { AgentSession } from './agent-session.ts'

/** The names under which a session writes. Not every agent tells its commands which of its sessions runs them. */
export function ownNames({ client, session }: AgentEvent, sessions: AgentSession[]): string[] {
  const isAlone = sessions.every(other => other.client !== client)
  return [agentName(client, session), ...(isAlone ? [agentName(client)] : [])]
}

/** The service asks for a person's claims, but the agent's own are "yours" to the agent. */
export function asHeardBy(event: AgentEvent, claim: ClaimRecord, sessions: AgentSession[]): ClaimRecord {
  return { ...claim, mine: claim.kind === 'agent' && ownNames(event, sessions).includes(claim.name ?? '') }
}
