import { setTimeout as wait } from 'node:timers/promises'
import { asFields, jsonOf, words } from '../../base/json-of.ts'
import { answeredWords, fetchFromCloud, isBusyStatus, textOfAnswer, tryLater } from '../cloud/ask-cloud.ts'
import { bearerHeader } from '../cloud/client-identity.ts'
import { UNREACHABLE_CHANGE } from '../cloud/no-cloud-words.ts'
import { PRODUCTION } from '../cloud/origins.ts'
import { whyNoToken } from '../cloud/vault-requests.ts'
import type { RunnerHost } from './runner-host.ts'

export type CloudRefusal = { ok: false; error: string; code?: string; status?: number }

/** The cloud's own answer; its members beside these are passed on as they came. */
export type CloudAnswer = ({ ok: true } | CloudRefusal) & Record<string, unknown>

/** Asks the account API: what a body is given for is sent. */
export async function askAccount(host: RunnerHost, route: string, body?: object): Promise<CloudAnswer> {
  const session = host.session()
  if (session === '') return { ok: false, code: 'signed_out', error: 'sign in first: `quarn auth login`' }
  try {
    const headers = { ...bearerHeader(session), origin: PRODUCTION.auth }
    const answer = await request(host, host.apiOrigin() + route, headers, body)
    const { status } = answer
    const value = jsonOf(await textOfAnswer(answer))
    if (value === null || typeof value !== 'object')
      return { ok: false, status, error: `${route} answered ${status} and no JSON${tryLater(status)}` }
    const said = asFields(value)
    if (answer.ok && said.ok !== false) return { ...said, ok: true }
    return { ...said, ok: false, status, error: words(said.error) ?? `${route} answered ${status}${tryLater(status)}` }
  } catch (error) {
    return { ok: false, code: 'offline', error: `the api could not be reached: ${failureWords(error)}` }
  }
}

/** Asks one of a repository's routes on the vault. */
export async function askVault(
  host: RunnerHost,
  repository: string,
  route: string,
  body?: object,
): Promise<CloudAnswer> {
  const answer = await vaultAnswer(host, repository, route, 'write to', body)
  if (!(answer instanceof Response)) return answer
  const { status } = answer
  const text = await textOfAnswer(answer).catch(unreached)
  if (typeof text !== 'string') return text
  const value = jsonOf(text)
  if (value === null || typeof value !== 'object') return { ok: false, status, error: answeredWords({ status }) }
  const said = asFields(value)
  if (answer.ok && said.ok !== false) return { ...said, ok: true, status }
  const code = words(said.code) ?? words(said.error) ?? ''
  const error = (words(said.error) && words(said.message)) ?? words(said.error) ?? answeredWords({ status })
  return { ...said, ok: false, status, error, code }
}

/** The vault's answer as it comes, asked for once more when the token was no longer taken; or why there is none. */
export async function vaultAnswer(
  host: RunnerHost,
  repository: string,
  route: string,
  wish: 'write to' | 'open',
  body?: object,
): Promise<Response | CloudRefusal> {
  const address = `${host.vaultHttps()}/v1/repositories/${repository}${route}`
  try {
    for (let attempt = 1; ; attempt++) {
      const token = await host.vaultJwt(repository)
      if (!token) {
        if (whyNoToken(repository) === UNREACHABLE_CHANGE)
          return { ok: false, code: 'offline', error: UNREACHABLE_CHANGE }
        const error = `no token for this project: sign in, and check you may ${wish} it`
        return { ok: false, code: 'no_token', error }
      }
      const answer = await request(host, address, bearerHeader(token), body)
      if (answer.status !== 401 || attempt > 1) return answer
      host.forgetJwt(repository)
    }
  } catch (error) {
    return unreached(error)
  }
}

/** Also what an answer that breaks off comes to. */
export function unreached(error: unknown): CloudRefusal {
  return { ok: false, code: 'offline', error: `the vault could not be reached: ${failureWords(error)}` }
}

function request(host: RunnerHost, address: string, headers: Record<string, string>, body?: object): Promise<Response> {
  const ask = host.fetch ?? fetchFromCloud
  if (!body) return ask(address, { headers })
  return ask(address, {
    method: 'POST',
    headers: { ...headers, 'content-type': 'application/json' },
    body: JSON.stringify(body),
  })
}

/** Why a request had no answer: the platform's own words say no more than that it failed, its cause says why. */
export function failureWords(error: unknown): string {
  const { message, cause } = error as Error
  return (cause instanceof Error && cause.message) || message || String(error)
}

/** The cloud gives a run whose machine says nothing for about as long to another. */
const AWAY_MS = 120_000
const FIRST_MS = 500
const MOST_MS = 15_000

type Answer = { ok: boolean; status?: unknown; code?: unknown }

/** Asks again, ever more slowly, while the cloud gives no answer or says that it has none now. */
export async function whileAway<Given extends Answer>(
  ask: () => Promise<Given>,
  isWanted: () => boolean = () => true,
): Promise<Given> {
  const end = performance.now() + AWAY_MS
  for (let pause = FIRST_MS; ; pause = Math.min(2 * pause, MOST_MS)) {
    const answer = await ask()
    const isAway = !answer.ok && (answer.code === 'offline' || isBusyStatus(Number(answer.status)))
    if (!isAway || !isWanted() || performance.now() + pause > end) return answer
    await wait(pause)
  }
}
