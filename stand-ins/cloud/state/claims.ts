import type { CloudState } from './cloud-state.ts'

/** Somebody is at work on something of a project, for a while. */
export type Claim = {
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
export function mayLast(length: unknown): length is number | undefined {
  return length === undefined || (typeof length === 'number' && length >= LEAST_MS && length <= MOST_MS)
}

/** Until when a claim holds. A renewal that names no length never shortens what was claimed for longer. */
export function lapseOf(held: Claim | undefined, length: number | undefined, now: number): number {
  return length === undefined ? Math.max(now + USUAL_MS, held?.lapses ?? 0) : now + length
}

/** The claim on a ticket, in whatever letter case, while it lasts. */
export function claimOn(state: CloudState, project: string, ticket: string, now: number): Claim | undefined {
  const row = state
    .prepare('SELECT claim FROM claims WHERE project = ? AND ticket = ? AND lapses > ?')
    .pluck()
    .get(project, ticket.toLowerCase(), now)
  return row === undefined ? undefined : (JSON.parse(row as string) as Claim)
}

export function claimsOf(state: CloudState, project: string, now: number): Claim[] {
  const rows = state.prepare('SELECT claim FROM claims WHERE project = ? AND lapses > ? ORDER BY lapses').pluck()
  return (rows.all(project, now) as string[]).map(row => JSON.parse(row) as Claim)
}

export function keepClaim(state: CloudState, project: string, claim: Claim): void {
  state
    .prepare('INSERT OR REPLACE INTO claims (project, ticket, holder, claim, lapses) VALUES (?, ?, ?, ?, ?)')
    .run(project, claim.ticket.toLowerCase(), claim.holder, JSON.stringify(claim), claim.lapses)
}

export function dropClaim(state: CloudState, project: string, ticket: string): void {
  state.prepare('DELETE FROM claims WHERE project = ? AND ticket = ?').run(project, ticket.toLowerCase())
}
