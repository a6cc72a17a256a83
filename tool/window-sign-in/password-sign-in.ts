import { asFields, jsonOf, words } from '../../src/base/json-of.ts'
import type { OnTwoFactor, SignedIn } from '../../src/handlers/sign-in-module.ts'
import { askCloud, textOfAnswer } from '../../src/vault/cloud/ask-cloud.ts'
import { bearerHeader, clientHeaders } from '../../src/vault/cloud/client-identity.ts'
import { keptOrigins } from '../../src/vault/cloud/origins.ts'
import { keepLogin } from '../logins.ts'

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
  return keepSignedIn(ticket ? await secondFactor(ticket, email, ask) : said)
}

async function secondFactor(ticket: string, email: string, ask: OnTwoFactor): Promise<Record<string, unknown>> {
  let code = await ask({ email })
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
  if (!token) throw new SignInError('the site gave no sign-in')
  const user = { name: words(name) ?? '', email: words(email) ?? '' }
  keepLogin({ token, ...user, userId: words(id) ?? '' })
  return { email: user.email, user }
}

const ANSWER_MS = 20_000

/** Why a sign-in did not work, as the person reads it; `code` and `status` are the site's. */
export class SignInError extends Error {
  readonly code: string | undefined
  readonly status: number | undefined

  constructor(message: string, code?: string, status?: number) {
    super(message)
    this.code = code
    this.status = status
  }
}

/** Asks the site about a sign-in; without a token in nobody's name. */
export async function askSignIn(
  path: string,
  body: object,
  { token }: { token?: string } = {},
): Promise<Record<string, unknown>> {
  const { auth } = keptOrigins()
  const answer = await askCloud(auth + path, {
    method: 'POST',
    headers: {
      ...clientHeaders(),
      ...(token && bearerHeader(token)),
      origin: auth,
      'content-type': 'application/json',
    },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(ANSWER_MS),
  })
  const said = asFields(jsonOf(await textOfAnswer(answer)))
  if (answer.ok && said.ok === true) return said
  const error = words(said.error) ?? `the site answered ${answer.status}`
  throw new SignInError(error, words(said.code), answer.status)
}
