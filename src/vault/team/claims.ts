import { randomUUID } from 'node:crypto'
import { lifetimeMs } from '../../base/durations.ts'
import { asFields, recordsWith } from '../../base/json-of.ts'
import { plainDeep } from '../../base/plain-text.ts'
import { type Refused, refused } from '../../base/refused.ts'
import {
  type AgentAuthor,
  agentName,
  presenceSessionOf,
  type ThreadAuthor,
  threadAuthor,
} from '../../install/agent-names.ts'
import { noteAgentNumbers } from '../../install/kept-agent-numbers.ts'
import { fieldsAnswered, projectFetch, type TeamAnswer, threadError } from '../cloud/team-requests.ts'
import { type HostedProject, tagsRoot } from '../projects/hosted-project.ts'
import { askService, ownService } from '../service-calls/ask-service.ts'
import { holderOf, saidName } from './news-lines.ts'
import { projectSwarmRule } from './team-rules.ts'

const DAY_MS = 86_400_000
/** The cloud allows no claim to last longer. */
const LONGEST_MS = 7 * DAY_MS
const NOT_HOSTED = 'claims live on a hosted project: push it first (`quarn push`)'

/** A ticket that somebody works on: a file, a folder or any short text. */
export type ClaimRecord = {
  ticket: string
  kind: 'agent' | 'person'
  name?: string
  client?: string
  number?: number
  of?: string
  /** Whether it is the asker's own. */
  mine: boolean
  /** When it ends unless renewed. */
  lapses: number
}

type ClaimOptions = {
  /** How long it lasts, in milliseconds or as people type it. */
  for?: number | string
  release?: boolean
  person?: boolean
}

type Claimed =
  | { ok: true; ticket: string; released: true }
  | {
      ok: true
      ticket: string
      claim: ClaimRecord | null
      renewed?: true
      /** The background service keeps an agent's claim for as long as its session works here. */
      kept?: true
    }
  /** `taken` is the claim of whoever holds the ticket. */
  | (Refused & { taken?: ClaimRecord | null })

/** Claims a ticket of a project for this person or agent, renews the claim, or gives it up. */
export async function projectClaim(folder: string, ticket: string, options: ClaimOptions = {}): Promise<Claimed> {
  const project = tagsRoot(folder, NOT_HOSTED)
  if (!project.ok) return project
  const lasts = options.for === undefined ? undefined : claimMs(options.for)
  if (lasts === null) {
    return refused(`"${options.for}" is not a time a claim can last: a minute to a week, like 90m, 8h or 2d`)
  }
  const author = threadAuthor({ person: options.person ?? false })
  const release = options.release === true
  try {
    const answer = await sendClaim(project, ticket, release, author, lasts)
    const answered = asFields(answer.json)
    if (answer.status === 409) {
      const taken = plainDeep((answered.taken ?? null) as ClaimRecord | null)
      // Agents name themselves, and the vault's sentence holds that name as it is.
      const error = taken ? `${saidName(taken.ticket)} is claimed by ${holderOf(taken)}` : threadError(answer)
      return { ...refused(error), taken }
    }
    if (answer.status !== 200 || answered.ok !== true) return refused(threadError(answer))
    const kept = author.by === 'agent' && (await keptByService(project, ticket, author.agent, release))
    const claim = plainDeep((answered.claim ?? null) as ClaimRecord | null)
    if (author.by === 'agent') noteNumber(project, author.agent, claim)
    if (release) return { ok: true, ticket, released: true }
    return { ok: true, ticket, claim, ...(answered.renewed === true && { renewed: true }), ...(kept && { kept }) }
  } catch (error) {
    return refused((error as Error).message)
  }
}

/** Who works on what in a project, as whoever this process works for sees it, or as the person. */
export async function projectClaims(
  folder: string,
  { person = false }: { person?: boolean } = {},
): Promise<{ ok: true; claims: ClaimRecord[] } | Refused> {
  const project = tagsRoot(folder, NOT_HOSTED)
  if (!project.ok) return project
  const author = threadAuthor({ person })
  const query = new URLSearchParams({ by: author.by })
  if (author.by === 'agent') {
    const { client, session, name } = author.agent
    for (const [field, value] of Object.entries({ client, session, name })) if (value) query.set(field, value)
  }
  const read = await fieldsAnswered(projectFetch(project.id, { route: 'claims', query }))
  return read.ok ? { ok: true, claims: plainDeep(recordsWith<ClaimRecord>(read.said.claims, 'ticket')) } : read
}

/**
 * Renews or gives up a claim as the agent's session that holds it; false when somebody else holds it by now. Throws the
 * vault's words when that fails.
 */
export async function serviceClaim(
  folder: string,
  ticket: string,
  { client, session }: { client: string; session: string },
  release = false,
): Promise<boolean> {
  const project = tagsRoot(folder)
  if (!project.ok || (await projectSwarmRule(project.id)) === 'off') return true
  const agent = { client, session, name: agentName(client, session) }
  const answer = await sendClaim(project, ticket, release, { by: 'agent', agent })
  if (answer.status === 409) return false
  if (answer.status !== 200) throw new Error(threadError(answer))
  noteNumber(project, agent, asFields(answer.json).claim as ClaimRecord | undefined)
  return true
}

function claimMs(lasts: number | string): number | null {
  const ms = lifetimeMs(lasts)
  return ms !== null && ms <= LONGEST_MS ? ms : null
}

function sendClaim(
  { id }: HostedProject,
  ticket: string,
  release: boolean,
  author: ThreadAuthor,
  lasts?: number,
): Promise<TeamAnswer> {
  const call = { op: randomUUID(), ticket, ...(release && { release }), ...(lasts !== undefined && { for: lasts }) }
  return projectFetch(id, { method: 'POST', route: 'claims', body: { ...call, ...author } })
}

/** Hands an agent's claim to the background service, which renews it while the agent works here. */
async function keptByService(
  { root }: HostedProject,
  ticket: string,
  { client, session }: AgentAuthor,
  release: boolean,
): Promise<boolean> {
  const service = session ? await ownService() : null
  if (!service) return false
  const body = { root, ticket, client, session, ...(release && { release }) }
  return (await askService(service.file, 'POST', '/v1/claimed', body))?.status === 200
}

function noteNumber({ id, root }: HostedProject, { client, session }: AgentAuthor, claim?: ClaimRecord | null): void {
  if (session) noteAgentNumbers(id, root, [{ session: presenceSessionOf(client, session), number: claim?.number }])
}
