/*
 * Lets the people of a project and their agents claim tickets, release them, and see which agents
 * were at work. byPeople guards all three routes. claimant turns an asker into a holder string,
 * and comparing such strings decides whose a claim is, both in claimOrRelease and in the mine that
 * told reports. A change and its kept answer share one transaction, and the project's bell rings
 * afterwards.
 */
import { type Cloud, now } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text } from '../http/answer.ts'
import { byRepository, type Route } from '../http/routes.ts'
import { agentWords, noteAgent } from '../named-agent.ts'
import type { Entered } from '../project-rights.ts'
import { agentNumber } from '../state/agent-numbers.ts'
import { answerOf, keepAnswer } from '../state/answered.ts'
import { type Claim, claimOn, claimsOf, dropClaim, keepClaim, lapseOf, mayLast } from '../state/claims.ts'
import { seenAgents } from '../state/seen-agents.ts'

export const claims: Route[] = [
  byPeople('GET', '/claims', listClaims),
  byPeople('POST', '/claims', changeClaim),
  byPeople('GET', '/seen', listSeen),
]

const TICKET_MOST = 500

/** Whoever only opened a public link learns nothing of the people at work. */
function byPeople(method: string, path: string, answer: (cloud: Cloud, ask: Ask, entered: Entered) => Answer): Route {
  return byRepository(method, path, (cloud, ask, entered) => {
    if (entered.access.role === null) return refuse(403, 'no_access', 'only people of this project see who is at work')
    return answer(cloud, ask, entered)
  })
}

function listClaims(cloud: Cloud, ask: Ask, entered: Entered): Answer {
  // Whatever the query holds besides by serves as the agent's description, which a POST sends
  // under agent.
  const { by, ...agent } = Object.fromEntries(ask.query)
  const { holder } = claimant(entered, { by, agent })
  const found = claimsOf(cloud.state, entered.project.id, now(cloud))
  return ok({ claims: found.map(claim => told(cloud, entered, claim, holder)) })
}

function changeClaim(cloud: Cloud, ask: Ask, entered: Entered): Answer {
  const { id } = entered.project
  const op = text(ask.body.op)
  const ticket = text(ask.body.ticket)
  const { for: length, release } = ask.body
  if (op === '' || ticket === '' || ticket.length > TICKET_MOST) {
    return refuse(400, 'bad_request', 'a claim names a ticket, and has an op of its own')
  }
  if (!mayLast(length)) return refuse(400, 'bad_time', 'a claim lasts from a minute to a week')
  // Finding the ticket free and taking it happen in one immediate transaction, so two askers
  // cannot both get it. A repeated op returns the kept answer without a second look at the claim.
  const answer = cloud.state
    .transaction((): Answer => {
      const known = answerOf(cloud.state, id, op)
      if (known !== undefined) return { status: 200, json: known }
      const answer = claimOrRelease(cloud, entered, ask.body, { ticket, release: release === true, length })
      if (answer.status === 200) keepAnswer(cloud.state, id, op, answer.json)
      return answer
    })
    .immediate()
  if (answer.status === 200) cloud.bells.ring(id, { v: 1, kind: 'claims' })
  return answer
}

function claimOrRelease(
  cloud: Cloud,
  entered: Entered,
  author: Record<string, unknown>,
  asked: { ticket: string; release: boolean; length: number | undefined },
): Answer {
  const { id } = entered.project
  const held = claimOn(cloud.state, id, asked.ticket, now(cloud))
  const by = claimant(entered, author)
  // Releasing does not need the write role; the holder test below still applies to it.
  if (!asked.release && entered.access.role !== 'write') {
    return refuse(403, 'no_access', 'claiming needs the right to write to this project')
  }
  // A claim of one's own agent is that agent's, which goes on working.
  const isOfOther = held && JSON.parse(held.holder)[0] !== entered.account.id
  // A person who manages the project may release what another account holds. An agent of the
  // asker's own account is not included: the person's release of its claim ends in taken, as the
  // two holders differ.
  const endsOthers = asked.release && isOfOther && by.kind === 'person' && entered.access.manages
  if (held && held.holder !== by.holder && !endsOthers) {
    const message = `${held.ticket} is claimed by ${held.name}`
    return refuse(409, 'taken', message, { taken: told(cloud, entered, held, by.holder) })
  }
  // A ticket nobody holds gets here too, and its release is answered as done.
  if (asked.release) {
    dropClaim(cloud.state, id, asked.ticket)
    return ok({ ticket: asked.ticket, released: true })
  }
  const claim = { ticket: held?.ticket ?? asked.ticket, ...by, lapses: lapseOf(held, asked.length, now(cloud)) }
  keepClaim(cloud.state, id, claim)
  if (author.by === 'agent') noteAgent(cloud, id, agentWords(author.agent), 'claim')
  return ok({ ticket: claim.ticket, claim: told(cloud, entered, claim, by.holder), ...(held && { renewed: true }) })
}

function claimant({ account }: Entered, author: Record<string, unknown>): Omit<Claim, 'ticket' | 'lapses'> {
  if (author.by !== 'agent') return { kind: 'person', name: account.name, holder: JSON.stringify([account.id]) }
  const { client, session, name } = agentWords(author.agent)
  // Two sessions of one client are two holders. Without a session the name is used, so agents of
  // that client with the same name count as one.
  const holder = JSON.stringify([account.id, client, session ?? name])
  return { kind: 'agent', name, client, ...(session !== undefined && { session }), of: account.name, holder }
}

function told(cloud: Cloud, { project }: Entered, claim: Claim, asker: string): Record<string, unknown> {
  // holder and session stay behind; the asker sees the agent's number and mine instead.
  const { holder, session, ...rest } = claim
  const number = session && agentNumber(cloud.state, project.team, claim.client ?? '', session)
  return { ...rest, ...(number && { number }), mine: holder === asker }
}

function listSeen(cloud: Cloud, ask: Ask, { project }: Entered): Answer {
  const name = text(ask.query.get('name')).toLowerCase()
  // Names match with or without a tail of three hex digits: scout finds scout and scout-a1f, but
  // not scout-12. The pattern knows small letters only, so the found name is lowered before it
  // comes here.
  const isNamed = (found: string) => found === name || found.replace(/-[0-9a-f]{3}$/, '') === name
  const seen = seenAgents(cloud.state, project.id)
  return ok({ seen: name === '' ? seen : seen.filter(agent => isNamed(agent.name.toLowerCase())) })
}
