import { createHash, randomBytes, randomInt } from 'node:crypto'
import { sameToken } from '../../../src/base/same-token.ts'
import type { CloudState } from './cloud-state.ts'

/** What somebody shows once, soon after they got it: a code of a letter, or a word that one page hands to the next. */
type CodePurpose = 'sign in' | 'new password' | 'new account'
type TicketPurpose = keyof typeof TICKET_MS
type Proof = { account: string; fields: Record<string, string> }

const TRIES = 5
/** Across all codes of an address: each new one would bring new tries. */
export const WRONG_AN_HOUR = 10
const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
export const CODE_MINUTES = 10
const TICKET_MS = { 'second factor': 5 * MINUTE_MS, browser: 5 * MINUTE_MS, address: 24 * HOUR_MS }

/** Six digits for a person to type. A new code ends the one before. */
export function newCode(state: CloudState, purpose: CodePurpose, account: string, now: number): string {
  const code = String(randomInt(1_000_000)).padStart(6, '0')
  keep(state, `${purpose} ${account}`, code, { account, fields: {} }, now + CODE_MINUTES * MINUTE_MS)
  return code
}

/** Whether it is the code. A few wrong ones end it, and some more all codes of this hour. */
export function takeCode(state: CloudState, purpose: CodePurpose, account: string, code: string, now: number): boolean {
  const name = `${purpose} ${account}`
  const isRight = guessed(state, name, now, () => readProof(state, name, code.replace(/\s/g, ''), now) !== undefined)
  if (isRight) drop(state, name)
  return isRight
}

/** Judges one more try, unless too many were wrong within the last hour. */
export function guessed(state: CloudState, name: string, now: number, isRight: () => boolean): boolean {
  state.prepare('DELETE FROM wrong_codes WHERE at < ?').run(now - HOUR_MS)
  const wrong = state.prepare('SELECT count(*) FROM wrong_codes WHERE name = ?').pluck().get(name) as number
  if (wrong >= WRONG_AN_HOUR) return false
  if (isRight()) return true
  state.prepare('INSERT INTO wrong_codes (name, at) VALUES (?, ?)').run(name, now)
  return false
}

export function newTicket(state: CloudState, purpose: TicketPurpose, proof: Proof, now: number): string {
  const ticket = randomBytes(32).toString('hex')
  keep(state, `${purpose} ${hashOf(ticket)}`, ticket, proof, now + TICKET_MS[purpose])
  return ticket
}

/** What a ticket stands for. It opens as often as there are tries, until `dropTicket`. */
export function readTicket(state: CloudState, purpose: TicketPurpose, ticket: string, now: number): Proof | undefined {
  const name = `${purpose} ${hashOf(ticket)}`
  const proof = readProof(state, name, ticket, now)
  if (proof) countTry(state, name)
  return proof
}

export function takeTicket(state: CloudState, purpose: TicketPurpose, ticket: string, now: number): Proof | undefined {
  const proof = readTicket(state, purpose, ticket, now)
  dropTicket(state, purpose, ticket)
  return proof
}

export function dropTicket(state: CloudState, purpose: TicketPurpose, ticket: string): void {
  drop(state, `${purpose} ${hashOf(ticket)}`)
}

function keep(state: CloudState, name: string, secret: string, { account, fields }: Proof, until: number): void {
  state
    .prepare('INSERT OR REPLACE INTO proofs (name, hash, account, fields, until, tries) VALUES (?, ?, ?, ?, ?, ?)')
    .run(name, hashOf(secret), account, JSON.stringify(fields), until, TRIES)
}

function readProof(state: CloudState, name: string, secret: string, now: number): Proof | undefined {
  const row = state.prepare('SELECT hash, account, fields, until, tries FROM proofs WHERE name = ?').get(name) as
    | { hash: string; account: string; fields: string; until: number; tries: number }
    | undefined
  if (!row || row.until < now || row.tries <= 0) return undefined
  if (sameToken(row.hash, hashOf(secret))) return { account: row.account, fields: JSON.parse(row.fields) }
  countTry(state, name)
  return undefined
}

function countTry(state: CloudState, name: string): void {
  state.prepare('UPDATE proofs SET tries = tries - 1 WHERE name = ?').run(name)
}

function drop(state: CloudState, name: string): void {
  state.prepare('DELETE FROM proofs WHERE name = ?').run(name)
}

function hashOf(secret: string): string {
  return createHash('sha256').update(secret).digest('hex')
}
