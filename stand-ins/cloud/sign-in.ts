import { randomBytes, randomInt } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isMailAddress } from '../../src/base/mail-address.ts'
import { sameToken } from '../../src/base/same-token.ts'
import { hashOf } from '../store/hashes.ts'
import { type Account, accountByEmail, accountById, claimedBy, proveAddress } from './accounts.ts'
import { type Cloud, now } from './cloud-context.ts'
import type { CloudState } from './cloud-state.ts'
import { withOwnKey } from './keys.ts'
import { passwordHolds, passwordRefusal, setPassword } from './passwords.ts'
import { hasSecondFactor, secondFactorHolds } from './second-factor.ts'

const TRIES = 5
/** Across all codes of an address: each new one would bring new tries. */
const WRONG_AN_HOUR = 10
const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const CODE_MINUTES = 10
const TICKET_MS = { 'second factor': 5 * MINUTE_MS, browser: 5 * MINUTE_MS, address: 24 * HOUR_MS }

const MANY_WRONG = `after ${WRONG_AN_HOUR} wrong ones, none counts for an hour`

/** Somebody showed who they are; with a second factor they show one thing more, together with the ticket. */
export type Shown = { ok: true; account: Account } | { ok: true; ticket: string; account: Account } | NotShown
type NotShown = { ok: false; code: string; error: string }

export function byPassword(cloud: Cloud, email: string, password: string): Shown {
  const account = accountByEmail(cloud.state, email)
  const holds = passwordHolds(cloud.state, account?.id, password)
  const isRight = guessed(cloud.state, `password ${account?.id ?? email}`, now(cloud), () => holds)
  if (isRight && account) return shown(cloud, account)
  return {
    ok: false,
    code: 'wrong_password',
    error: `that e-mail address and password do not go together (${MANY_WRONG})`,
  }
}

const USES = {
  'sign in': 'To sign in',
  'new password': 'To choose a new password',
  'new account': 'To make your account',
}

/** Sends a code. Whoever asks does not learn from it whether there is such an account. */
export function sendCode(cloud: Cloud, purpose: 'sign in' | 'new password', email: string): void {
  const account = accountByEmail(cloud.state, email)
  if (account) writeCode(cloud, purpose, account)
}

function writeCode(cloud: Cloud, purpose: keyof typeof USES, { id, email }: Account): void {
  const code = newCode(cloud.state, purpose, id, now(cloud))
  writeLetter(cloud, email, `Your code is ${code}`, `${USES[purpose]}, type ${code} within ${CODE_MINUTES} minutes.`)
}

const WRONG_CODE: NotShown = {
  ok: false,
  code: 'wrong_code',
  error: `that code is wrong, or its time is over (${MANY_WRONG})`,
}

export function byCode(cloud: Cloud, email: string, code: string): Shown {
  const account = accountByEmail(cloud.state, email)
  if (!account || !takeCode(cloud.state, 'sign in', account.id, code, now(cloud))) return WRONG_CODE
  return shown(cloud, account)
}

export function bySecondFactor(cloud: Cloud, ticket: string, code: string): Shown {
  const proof = readTicket(cloud.state, 'second factor', ticket, now(cloud))
  const account = proof && accountById(cloud.state, proof.account)
  if (!account) return { ok: false, code: 'sign_in_over', error: 'this sign-in took too long: begin again' }
  const holds = () => secondFactorHolds(cloud.state, account.id, code, now(cloud))
  if (!guessed(cloud.state, `second factor ${account.id}`, now(cloud), holds)) return WRONG_CODE
  dropTicket(cloud.state, 'second factor', ticket)
  return { ok: true, account }
}

export type Newcomer = { name: string; email: string; password: string }

/** Sends a code to the address of somebody new; the account counts once they have entered it. */
export function greet(cloud: Cloud, { name, email, password }: Newcomer): { ok: true } | NotShown {
  const refuse = (error: string): NotShown => ({ ok: false, code: 'bad_request', error })
  if (name === '') return refuse('say how you are called')
  if (!isMailAddress(email)) return refuse('that is no e-mail address')
  if (accountByEmail(cloud.state, email)) return refuse('there is an account of this address: sign in to it')
  const refusal = passwordRefusal(password)
  if (refusal) return refusal
  writeCode(cloud, 'new account', claimedBy(cloud.state, name, email))
  return { ok: true }
}

export function byNewAccount(cloud: Cloud, { name, email, password }: Newcomer, code: string): Shown {
  if (accountByEmail(cloud.state, email)) return WRONG_CODE
  const { id } = claimedBy(cloud.state, name, email)
  if (passwordRefusal(password) || !takeCode(cloud.state, 'new account', id, code, now(cloud))) return WRONG_CODE
  const account = proveAddress(cloud.state, id, name)
  setPassword(cloud.state, id, password)
  return { ok: true, account }
}

export function resetPassword(cloud: Cloud, email: string, code: string, password: string): { ok: true } | NotShown {
  const refusal = passwordRefusal(password)
  if (refusal) return refusal
  const account = accountByEmail(cloud.state, email)
  if (!account || !takeCode(cloud.state, 'new password', account.id, code, now(cloud))) return WRONG_CODE
  setPassword(cloud.state, account.id, password)
  return { ok: true }
}

/** What a browser takes back to the program that opened it; only that one has the word behind the challenge. */
export function browserTicket(cloud: Cloud, account: Account, challenge: string): string {
  return newTicket(cloud.state, 'browser', { account: account.id, fields: { challenge } }, now(cloud))
}

export function byBrowser(cloud: Cloud, ticket: string, challenge: string): Shown {
  const proof = takeTicket(cloud.state, 'browser', ticket, now(cloud))
  const account = proof?.fields.challenge === challenge && accountById(cloud.state, proof.account)
  return account
    ? { ok: true, account }
    : { ok: false, code: 'sign_in_over', error: 'this sign-in is over: begin again' }
}

/** Has the person show that letters to this address reach them; then it is the account's. */
export function verifyAddress(cloud: Cloud, account: Account, email: string): void {
  const ticket = newTicket(cloud.state, 'address', { account: account.id, fields: { email } }, now(cloud))
  const text = `Open this within a day, and ${email} is the address of your account:\n${cloud.origin}/address/${ticket}`
  writeLetter(cloud, email, 'Is this your address?', text)
}

function shown(cloud: Cloud, account: Account): Shown {
  if (!hasSecondFactor(cloud.state, account.id)) return { ok: true, account }
  const proof = { account: account.id, fields: {} }
  return { ok: true, account, ticket: newTicket(cloud.state, 'second factor', proof, now(cloud)) }
}

/**
 * One more credential of an account: a sign-in, or with a label a key that the person made for a program. It holds until
 * somebody ends it.
 */
export function newCredential(state: CloudState, account: string, label?: Pick<Credential, 'kind' | 'label'>): string {
  const credential = withOwnKey(state, randomBytes(32).toString('hex'))
  const hash = credentialId(credential)
  state.prepare('INSERT INTO credentials (hash, account, made) VALUES (?, ?, ?)').run(hash, account, Date.now())
  if (label) {
    state
      .prepare('INSERT INTO credential_labels (hash, kind, label) VALUES (?, ?, ?)')
      .run(hash, label.kind, label.label)
  }
  return credential
}

type Credential = { id: string; kind: 'session' | 'key'; label: string; made: number }

export function accountOfCredential(state: CloudState, credential: string): Account | undefined {
  const hash = credentialId(credential)
  const id = state.prepare('SELECT account FROM credentials WHERE hash = ?').pluck().get(hash) as string | undefined
  return id === undefined ? undefined : accountById(state, id)
}

/** What opens an account now. */
export function credentialsOf(state: CloudState, account: string): Credential[] {
  const rows = state.prepare(
    `SELECT hash AS id, coalesce(kind, 'session') AS kind, coalesce(label, '') AS label, made
     FROM credentials LEFT JOIN credential_labels USING (hash) WHERE account = ? ORDER BY made DESC`,
  )
  return rows.all(account) as Credential[]
}

export function endCredential(state: CloudState, account: string, id: string): boolean {
  return state.prepare('DELETE FROM credentials WHERE account = ? AND hash = ?').run(account, id).changes > 0
}

/** Names a credential without telling it. */
export function credentialId(credential: string): string {
  return hashOf(credential)
}

/** What somebody shows once, soon after they got it: a code of a letter, or a word that one page hands to the next. */
type CodePurpose = 'sign in' | 'new password' | 'new account'
type TicketPurpose = keyof typeof TICKET_MS
type Proof = { account: string; fields: Record<string, string> }

/** Six digits for a person to type. A new code ends the one before. */
export function newCode(state: CloudState, purpose: CodePurpose, account: string, now: number): string {
  const code = String(randomInt(1_000_000)).padStart(6, '0')
  keep(state, `${purpose} ${account}`, code, { account, fields: {} }, now + CODE_MINUTES * MINUTE_MS)
  return code
}

/** Whether it is the code. A few wrong ones end it, and some more all codes of this hour. */
function takeCode(state: CloudState, purpose: CodePurpose, account: string, code: string, now: number): boolean {
  const name = `${purpose} ${account}`
  const isRight = guessed(state, name, now, () => readProof(state, name, code.replace(/\s/g, ''), now) !== undefined)
  if (isRight) drop(state, name)
  return isRight
}

/** Judges one more try, unless too many were wrong within the last hour. */
function guessed(state: CloudState, name: string, now: number, isRight: () => boolean): boolean {
  state.prepare('DELETE FROM wrong_codes WHERE at < ?').run(now - HOUR_MS)
  const wrong = state.prepare('SELECT count(*) FROM wrong_codes WHERE name = ?').pluck().get(name) as number
  if (wrong >= WRONG_AN_HOUR) return false
  if (isRight()) return true
  state.prepare('INSERT INTO wrong_codes (name, at) VALUES (?, ?)').run(name, now)
  return false
}

function newTicket(state: CloudState, purpose: TicketPurpose, proof: Proof, now: number): string {
  const ticket = randomBytes(32).toString('hex')
  keep(state, `${purpose} ${hashOf(ticket)}`, ticket, proof, now + TICKET_MS[purpose])
  return ticket
}

/** What a ticket stands for. It opens as often as there are tries, until `dropTicket`. */
function readTicket(state: CloudState, purpose: TicketPurpose, ticket: string, now: number): Proof | undefined {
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

function dropTicket(state: CloudState, purpose: TicketPurpose, ticket: string): void {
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

/** Where the letters lie that another cloud would send by mail: in its own folder, which only its owner can open. */
export function lettersFolder({ state }: Pick<Cloud, 'state'>): string {
  return join(dirname(state.name), 'letters')
}

let written = 0

function writeLetter(cloud: Pick<Cloud, 'state'>, to: string, subject: string, text: string): void {
  const folder = lettersFolder(cloud)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const time = new Date().toISOString().replace(/[:.]/g, '-')
  const file = join(folder, `${time}-${String(++written).padStart(4, '0')}.txt`)
  writeFileSync(file, `To: ${to}\nSubject: ${subject}\n\n${text}\n`, { mode: 0o600 })
}
