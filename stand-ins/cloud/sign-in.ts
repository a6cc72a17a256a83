import { isMailAddress } from '../../src/base/mail-address.ts'
import { type Cloud, now } from './cloud-context.ts'
import { type Account, accountByEmail, accountById, claimedBy, proveAddress } from './state/accounts.ts'
import {
  CODE_MINUTES,
  dropTicket,
  guessed,
  newCode,
  newTicket,
  readTicket,
  takeCode,
  takeTicket,
  WRONG_AN_HOUR,
} from './state/codes-and-tickets.ts'
import { newCredential } from './state/credentials.ts'
import { PASSWORD_LEAST, passwordHolds, setPassword } from './state/passwords.ts'
import { hasSecondFactor, secondFactorHolds } from './state/second-factor.ts'
import { writeLetter } from './write-letter.ts'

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

export function passwordRefusal(password: string): NotShown | undefined {
  if (password.length >= PASSWORD_LEAST) return undefined
  return { ok: false, code: 'short_password', error: `a password has at least ${PASSWORD_LEAST} characters` }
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

/** The credential that a program gets for somebody who showed who they are. */
export function session(cloud: Cloud, { id, name, email, image, verified }: Account, client: string) {
  const token = newCredential(cloud.state, id, { kind: 'session', label: client })
  return { token, user: { id, name, email, image, emailVerified: verified } }
}

function shown(cloud: Cloud, account: Account): Shown {
  if (!hasSecondFactor(cloud.state, account.id)) return { ok: true, account }
  const proof = { account: account.id, fields: {} }
  return { ok: true, account, ticket: newTicket(cloud.state, 'second factor', proof, now(cloud)) }
}
