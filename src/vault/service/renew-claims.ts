import { words } from '../../base/json-of.ts'
import { isRecent } from '../../base/times.ts'
import { isInFolder, pathKey } from '../../install/path-key.ts'
import type { AgentSession } from '../agents/agent-event.ts'
import { familyOf, isHeard, sessionsHeard } from './agent-sessions.ts'
import { fine, type RouteAnswer, refusal } from './service-door.ts'
import type { RunningService } from './service-host.ts'

type KeptClaim = {
  root: string
  ticket: string
  family: string
  agent: { client: string; session: string }
  /** When it was last renewed; 0 while its agent has not been seen at work there. */
  renewed: number
  /** When it was made. */
  at: number
  /** Its own session was heard there. That of an agent's MCP server never is, where the agent has hooks. */
  isKnown?: boolean
}

const SHORTEST_CHECK_MS = 1000
/** After so many renewals that did not come, the vault has long ended a claim. */
const MISSED_MOST = 6

const kept = new WeakMap<RunningService, Map<string, KeptClaim>>()

/** Renews the claims of agents that still work where they claimed, and gives up the others. */
export function checkClaims(service: RunningService): void {
  if (!service.host.claim) return
  const claims = claimsOf(service)
  const now = Date.now()
  for (const [key, held] of claims) {
    const sessions = workingOn(service, held)
    const isWorkedOn = sessions.length > 0
    if (held.renewed === 0 && !isRecent(held.at, MISSED_MOST * renewMs(), now)) {
      // A later session does not take up what another one left.
      claims.delete(key)
      continue
    }
    if (!isWorkedOn && held.renewed === 0) continue
    // That of an agent which was killed lapses by itself; one that only rested has it renewed when it goes on.
    if (isWorkedOn && (isRecent(held.renewed, renewMs(), now) || !sessions.some(isHeard))) continue
    if (isWorkedOn) held.renewed = now
    else claims.delete(key)
    void tellVault(service, held, !isWorkedOn).then(isHeld => {
      // Somebody took it while this computer slept: once they give it up, it is not to come back here by itself.
      if (!isHeld && claims.get(key) === held) claims.delete(key)
    })
  }
}

/** Answers whether the agent holds the claim still, as far as the vault says. */
async function tellVault(
  { host }: RunningService,
  { root, ticket, agent }: KeptClaim,
  release: boolean,
): Promise<boolean> {
  try {
    return (await host.claim!(root, ticket, agent, release)) !== false
  } catch (error) {
    host.say(`claim ${ticket} could not be ${release ? 'released' : 'renewed'}: ${(error as Error).message}`)
    return true
  }
}

/** How often the service checks them. */
export function claimCheckMs(): number {
  return Math.max(renewMs() / 2, SHORTEST_CHECK_MS)
}

/** `POST /v1/claimed`: an agent's claim to be kept, or kept no longer. */
export function keepClaim(service: RunningService, body: Record<string, unknown>): RouteAnswer {
  const [root, ticket, client, session] = [body.root, body.ticket, body.client, body.session].map(words)
  if (!root || !ticket || !client || !session) return refusal(400, 'root, ticket, client and session')
  const claims = claimsOf(service)
  const key = `${pathKey(root)}|${ticket.toLowerCase()}`
  if (body.release) claims.delete(key)
  else {
    const family = familyOf(client)
    const at = Date.now()
    const held: KeptClaim = { root, ticket, family, agent: { client, session }, renewed: 0, at }
    if (workingOn(service, held).length > 0) held.renewed = at
    claims.set(key, held)
  }
  return fine({ held: claims.size })
}

function claimsOf(service: RunningService): Map<string, KeptClaim> {
  const claims = kept.get(service) ?? new Map<string, KeptClaim>()
  kept.set(service, claims)
  return claims
}

/** The sessions for which a claim is kept: its own, or any of that agent there while its own is not known. */
function workingOn(service: RunningService, held: KeptClaim): AgentSession[] {
  const there = sessionsHeard(service).filter(
    ({ client, cwd }) => familyOf(client) === held.family && isInFolder(cwd, held.root),
  )
  const own = there.filter(({ session }) => session === held.agent.session)
  held.isKnown ||= own.length > 0
  return held.isKnown ? own : there
}

function renewMs(): number {
  return Number(process.env.VELLORAN_CLAIM_RENEW_MS) || 300_000
}
