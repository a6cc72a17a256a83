import { asFields, jsonOf, words } from '../../src/base/json-of.ts'
import { askCloud, textOfAnswer } from '../../src/vault/cloud/ask-cloud.ts'
import { bearerHeader, clientHeaders } from '../../src/vault/cloud/client-identity.ts'
import { keptOrigins } from '../../src/vault/cloud/origins.ts'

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
