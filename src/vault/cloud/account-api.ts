import { jsonOf } from '../../base/json-of.ts'
import { askCloud } from './ask-cloud.ts'
import { signedHeaders } from './client-identity.ts'
import { currentShareCredential } from './credential.ts'
import { apiOrigin, keptOrigins } from './origins.ts'

export type ApiOptions = { method?: string; body?: unknown; token?: string; raw?: boolean }

/** A request that never left, or had no answer: a code in `error`, the words in `message`. */
type ApiRefusal = { ok: false; error: string; message: string; status?: number; text?: string }

/** The web API's own answer, with its status; a list comes as it is. */
export type ApiAnswer = ApiRefusal | Record<string, unknown> | unknown[]

/** The writes on their way: the same one is not sent twice at once. */
const writing = new Set<string>()

/** Sends one request of the account page, or of the tool, to the web API. */
export async function accountApi(path: string, options: ApiOptions = {}): Promise<ApiAnswer> {
  const method = (options.method ?? 'GET').toUpperCase()
  if (method === 'GET' || method === 'HEAD') return accountApiOnce(path, options)
  const body = JSON.stringify(options.body ?? null)
  const key = [method, path, body, options.token || currentShareCredential()].join(' ')
  if (writing.has(key)) {
    const message = "that's already running: the same request is on its way, and it was not sent twice"
    return refusedHere('already_running', message, options, 409)
  }
  writing.add(key)
  try {
    return await accountApiOnce(path, options)
  } finally {
    writing.delete(key)
  }
}

async function accountApiOnce(path: string, options: ApiOptions = {}): Promise<ApiAnswer> {
  if (!path.startsWith('/api/')) return refusedHere('bad_path', `not an api path: ${path}`, options)
  const token = options.token || currentShareCredential()
  if (token === '') return refusedHere('signed_out', 'sign in first: run `quarn auth login`', options, 401)
  const { body } = options
  const address = apiOrigin() + path
  try {
    const answer = await askCloud(address, {
      method: (options.method ?? 'GET').toUpperCase(),
      headers: {
        ...signedHeaders(token),
        origin: keptOrigins().auth,
        ...(body === undefined ? {} : { 'content-type': 'application/json' }),
      },
      ...(body === undefined ? {} : { body: JSON.stringify(body) }),
    })
    const text = await answer.text()
    if (options.raw) return { ok: answer.ok, status: answer.status, text }
    return answerIn(answer, text, address)
  } catch (error) {
    return refusedHere('unreachable', (error as Error).message, options)
  }
}

function answerIn({ ok, status, headers }: Response, text: string, address: string): ApiAnswer {
  const value = jsonOf(text)
  if (Array.isArray(value)) return value
  if (typeof value === 'object' && value !== null) return { status, ...value }
  if (ok && (headers.get('content-type') ?? '').startsWith('text/csv')) return { ok: true, status, text }
  const message = `${address} answered ${status} with a page, not JSON. That deployment does not have this route yet.`
  return { ok: false, status, error: 'not_json', message }
}

function refusedHere(error: string, message: string, { raw }: ApiOptions, status?: number): ApiRefusal {
  return {
    ok: false,
    error,
    message,
    ...(status === undefined ? {} : { status }),
    ...(raw ? { text: JSON.stringify({ ok: false, error: message, code: error }) } : {}),
  }
}
