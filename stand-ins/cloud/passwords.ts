/*
 * Keeps passwords as salted scrypt hashes, each in one text of the form salt:hash. setPassword
 * writes that text, and passwordHolds splits it and hashes the given password with the same salt
 * to compare. setPassword doesn't measure the password, so callers have to ask passwordRefusal
 * first.
 */
import { randomBytes, scryptSync } from 'node:crypto'
import { sameToken } from '../../src/base/same-token.ts'
import type { CloudState } from './cloud-state.ts'

const PASSWORD_LEAST = 8

export function passwordRefusal(password: string): { ok: false; code: string; error: string } | undefined {
  if (password.length >= PASSWORD_LEAST) return undefined
  return { ok: false, code: 'short_password', error: `a password has at least ${PASSWORD_LEAST} characters` }
}

export function setPassword(state: CloudState, account: string, password: string | null): void {
  if (password === null) state.prepare('DELETE FROM passwords WHERE account = ?').run(account)
  else {
    const salt = randomBytes(16).toString('hex')
    const hash = `${salt}:${hashOf(password, salt)}`
    state.prepare('INSERT OR REPLACE INTO passwords (account, hash) VALUES (?, ?)').run(account, hash)
  }
}

export function hasPassword(state: CloudState, account: string): boolean {
  return kept(state, account) !== undefined
}

/** Whether it is the account's password. Without an account it takes as long, so that nobody learns who has one. */
export function passwordHolds(state: CloudState, account: string | undefined, password: string): boolean {
  // Without a kept hash, scrypt still runs, with "none" as the salt, and its 64 hex digits can't
  // equal the word "none".
  const [salt = '', hash = ''] = ((account && kept(state, account)) || 'none:none').split(':')
  return sameToken(hashOf(password, salt), hash)
}

function kept(state: CloudState, account: string): string | undefined {
  return state.prepare('SELECT hash FROM passwords WHERE account = ?').pluck().get(account) as string | undefined
}

function hashOf(password: string, salt: string): string {
  // NFC makes an é typed as one character or as two hash alike. Another form or length would fit
  // no hash kept before.
  return scryptSync(password.normalize('NFC'), salt, 32).toString('hex')
}
