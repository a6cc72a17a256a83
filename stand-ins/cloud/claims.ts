import { accountById } from './accounts.ts'
import { agentNumber, agentWords, byPeople, noteAgent } from './agents.ts'
import { type Cloud, now } from './cloud-context.ts'
import { answerOf, type CloudState, keepAnswer } from './cloud-state.ts'
import { type Answer, type Ask, ok, refuse, text } from './http/answer.ts'
import type { Route } from './http/routes.ts'
import { accessOf, type Project } from './projects.ts'
import type { Entered } from './scoped-tokens.ts'

export const claims: Route[] = [byPeople('GET', '/claims', listClaims), byPeople('POST', '/claims', changeClaim)]

const TICKET_MOST = 500

function listClaims(cloud: Cloud, ask: Ask, entered: Entered): Answer {
  const { by, ...agent } = Object.fromEntries(ask.query)
  const { holder } = claimant(entered, { by, agent })
  const found = claimsOf(cloud.state, entered.project, now(cloud))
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
  const held = claimOn(cloud.state, entered.project, asked.ticket, now(cloud))
  const by = claimant(entered, author)
  if (!asked.release && entered.access.role !== 'write') {
    return refuse(403, 'no_access', 'claiming needs the right to write to this project')
  }
  // A claim of one's own agent is that agent's, which goes on working.
  const isOfOther = held && JSON.parse(held.holder)[0] !== entered.account.id
  const endsOthers = asked.release && isOfOther && by.kind === 'person' && entered.access.manages
  if (held && held.holder !== by.holder && !endsOthers) {
    const message = `${held.ticket} is claimed by ${held.name}`
    return refuse(409, 'taken', message, { taken: told(cloud, entered, held, by.holder) })
  }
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
  const holder = JSON.stringify([account.id, client, session ?? name])
  return { kind: 'agent', name, client, ...(session !== undefined && { session }), of: account.name, holder }
}

function told(cloud: Cloud, { project }: Entered, claim: Claim, asker: string): Record<string, unknown> {
  const { holder, session, ...rest } = claim
  const number = session && agentNumber(cloud.state, project.team, claim.client ?? '', session)
  return { ...rest, ...(number && { number }), mine: holder === asker }
}

/** Somebody is at work on something of a project, for a while. */
type Claim = {
  ticket: string
  kind: 'agent' | 'person'
  name: string
  client?: string
  session?: string
  of?: string
  /** One word for whoever holds it: a person, or one session of a person's agent. */
  holder: string
  lapses: number
}

const LEAST_MS = 60_000
const MOST_MS = 7 * 24 * 60 * 60 * 1000
/** The background service renews an agent's claim every five minutes. */
const USUAL_MS = 30 * 60 * 1000

/** Whether somebody may claim for so long; without a length it is the usual one. */
function mayLast(length: unknown): length is number | undefined {
  return length === undefined || (typeof length === 'number' && length >= LEAST_MS && length <= MOST_MS)
}

/** Until when a claim holds. A renewal that names no length never shortens what was claimed for longer. */
function lapseOf(held: Claim | undefined, length: number | undefined, now: number): number {
  return length === undefined ? Math.max(now + USUAL_MS, held?.lapses ?? 0) : now + length
}

/** The claim on a ticket, in whatever letter case, while it lasts. */
function claimOn(state: CloudState, project: Project, ticket: string, now: number): Claim | undefined {
  return claimsOf(state, project, now).find(claim => claim.ticket.toLowerCase() === ticket.toLowerCase())
}

/** The claims that last. Whoever was taken off the project works on nothing there any more. */
function claimsOf(state: CloudState, project: Project, now: number): Claim[] {
  const rows = state.prepare('SELECT claim FROM claims WHERE project = ? AND lapses > ? ORDER BY lapses').pluck()
  return (rows.all(project.id, now) as string[])
    .map(row => JSON.parse(row) as Claim)
    .filter(({ holder }) => {
      const account = accountById(state, JSON.parse(holder)[0])
      return account !== undefined && accessOf(state, project, account).role === 'write'
    })
}

function keepClaim(state: CloudState, project: string, claim: Claim): void {
  state
    .prepare('INSERT OR REPLACE INTO claims (project, ticket, holder, claim, lapses) VALUES (?, ?, ?, ?, ?)')
    .run(project, claim.ticket.toLowerCase(), claim.holder, JSON.stringify(claim), claim.lapses)
}

function dropClaim(state: CloudState, project: string, ticket: string): void {
  state.prepare('DELETE FROM claims WHERE project = ? AND ticket = ?').run(project, ticket.toLowerCase())
}
