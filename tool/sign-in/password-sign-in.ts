/*
 * Signs a person in with a password or a mailed code, and both ways end in the same steps: a
 * second factor if the site asks for one, then keeping the login. Refusals by the site come as
 * thrown `SignInError`s; only a wrong second-factor code is handled here, by asking again.
 */
import { asFields, words } from '../../src/base/json-of.ts'
import type { OnTwoFactor, SignedIn } from '../../src/handlers/sign-in-module.ts'
import { askSignIn, SignInError } from './ask-sign-in.ts'
import { keepLogin } from './logins.ts'

type Password = { email: string; password: string; onTwoFactor: OnTwoFactor }
type Code = { email: string; code: string; onTwoFactor: OnTwoFactor }

export async function signInPassword({ email, password, onTwoFactor }: Password): Promise<SignedIn> {
  return finish(await askSignIn('/api/sign-in/password', { email, password }), email, onTwoFactor)
}

export async function signInCode({ email, code, onTwoFactor }: Code): Promise<SignedIn> {
  return finish(await askSignIn('/api/sign-in/code', { email, code }), email, onTwoFactor)
}

/** Keeps the login that the site gave, after the second factor where the account has one. */
async function finish(said: Record<string, unknown>, email: string, ask: OnTwoFactor): Promise<SignedIn> {
  const ticket = words(said.secondFactor)
  // The answer to the second factor replaces the first one, so it has to carry the token and the
  // user itself.
  return keepSignedIn(ticket ? await secondFactor(ticket, email, ask) : said)
}

async function secondFactor(ticket: string, email: string, ask: OnTwoFactor): Promise<Record<string, unknown>> {
  let code = await ask({ email })
  // Each round sends the same ticket with a new code. It ends with an accepted code, with any
  // other error, or when `ask` itself rejects.
  for (;;) {
    try {
      return await askSignIn('/api/sign-in/second-factor', { ticket, code })
    } catch (error) {
      if (!(error instanceof SignInError) || error.code !== 'wrong_code') throw error
      code = await ask({ email, retry: true, error: error.message })
    }
  }
}

export function keepSignedIn(said: Record<string, unknown>): SignedIn {
  const { id, name, email } = asFields(said.user)
  const token = words(said.token)
  // Checked before the login is kept, so an answer without a token leaves the kept one alone.
  if (!token) throw new SignInError('the site gave no sign-in')
  const user = { name: words(name) ?? '', email: words(email) ?? '' }
  keepLogin({ token, ...user, userId: words(id) ?? '' })
  return { email: user.email, user }
}
