import { setTimeout as wait } from 'node:timers/promises'
import { asFields, fieldsOf } from '../../base/json-of.ts'
import { withTimeLimit } from '../../base/time-limit.ts'
import { askCloud, textOfAnswer } from './ask-cloud.ts'
import { signedHeaders } from './client-identity.ts'
import { currentShareCredential } from './credential.ts'
import { UNREACHABLE_CHANGE } from './no-cloud-words.ts'
import { vaultHttpsBase } from './origins.ts'
import { updateRequired } from './update-required.ts'
import { forgetVaultJwt, mintRefused, mintTakenDown, signInRefused, vaultJwt } from './vault-tokens.ts'

const TIMEOUT_MS = 20_000

/** Asks one of a repository's routes on the vault. Throws "sign in first" and what the network throws. */
export function vaultGet(repository: string, route: string, signal?: AbortSignal): Promise<TaggedAnswer> {
  return vaultAsk(repository, route, {}, signal)
}

/** Sends to one of a repository's routes on the vault; fails as `vaultGet` does. */
export function vaultSend(repository: string, method: string, route: string, body?: unknown): Promise<VaultAnswer> {
  if (body === undefined) return vaultAsk(repository, route, { method })
  const headers = { 'content-type': 'application/json' }
  return vaultAsk(repository, route, { method, headers, body: JSON.stringify(body) })
}

type VaultRequest = Partial<TokenRequest>

/** Any request to one of a repository's routes. */
export function vaultAsk(
  repository: string,
  route: string,
  { timeoutMs = TIMEOUT_MS, ...request }: VaultRequest,
  stop?: AbortSignal,
): Promise<TaggedAnswer> {
  const address = `/v1/repositories/${repository}/${route}`
  return askWithToken(address, { ...request, timeoutMs }, repositoryTokens(repository), { stop })
}

export function repositoryTokens(repository: string): TokenSource {
  return {
    token: () => vaultJwt(repository),
    forget: () => forgetVaultJwt(repository),
    whyNone: () => whyNoToken(repository),
  }
}

export const SIGN_IN_FIRST = 'sign in first'

/** Signing in helps only somebody whom the hub does not know, or keeps off what the token is for. */
export function whyNoToken(scope: string): string {
  if (currentShareCredential() === '' || signInRefused() || mintRefused(scope)) return SIGN_IN_FIRST
  const tooOld = updateRequired()
  return mintTakenDown(scope) ?? (tooOld ? `${tooOld.message} ${tooOld.how}` : UNREACHABLE_CHANGE)
}

/** Whether the vault's repository at an address is this one; an unclear answer counts as no. */
export async function vaultHoldsAddress(repository: string, address: string): Promise<boolean> {
  try {
    const token = await vaultJwt(repository)
    if (token === null) return false
    const answer = await askCloud(`${vaultHttpsBase()}/v1/repositories?name=${encodeURIComponent(address)}`, {
      headers: signedHeaders(token),
      signal: AbortSignal.timeout(TIMEOUT_MS),
    })
    const found = asFields(fieldsOf(await answer.text()).repository)
    return answer.ok && String(found.id).toLowerCase() === repository
  } catch {
    return false
  }
}

/** Where the token for a question comes from, and what is said when there is none. */
export type TokenSource = { token(): Promise<string | null>; forget(): void; whyNone(): string }

type TokenRequest = { method?: string; headers?: Record<string, string>; body?: string; timeoutMs: number }

export type VaultAnswer = { status: number; text: string }
export type TaggedAnswer = VaultAnswer & { etag: string | null }

const AT_ONCE = [0, 0]

/**
 * Asks the vault, and again with a fresh token when it says that the token is stale: `waitsMs` tells how long to wait
 * before each attempt. Throws when there is no token or no answer.
 */
export async function askWithToken(
  route: string,
  { timeoutMs, ...request }: TokenRequest,
  source: TokenSource,
  { waitsMs = AT_ONCE, stop }: { waitsMs?: readonly number[]; stop?: AbortSignal | undefined } = {},
): Promise<TaggedAnswer> {
  for (let attempt = 1; ; attempt++) {
    const waitMs = waitsMs[attempt - 1]
    if (waitMs) await wait(waitMs, undefined, stop ? { signal: stop } : {})
    const token = await source.token()
    if (token === null) throw new Error(source.whyNone())
    const headers = { ...signedHeaders(token), ...request.headers }
    const answered = await withTimeLimit(timeoutMs, stop, async signal => {
      const answer = await askCloud(vaultHttpsBase() + route, { ...request, headers, signal })
      return { status: answer.status, text: await textOfAnswer(answer), etag: answer.headers.get('etag') }
    })
    if (!isStaleAnswer(answered.status, answered.text) || attempt === waitsMs.length) return answered
    source.forget()
  }
}

/** Whether the vault refused a token because the person's rights have changed since it was made. */
export function isStaleAnswer(status: number, text = ''): boolean {
  return status === 401 && /token_stale|changed since this token was minted/.test(text)
}

const STALE_GRACE_MS = 5500
const STALE_WAIT_MOST_MS = 10_250

/**
 * How long to wait before a fresh token is worth asking for, from the seconds that a refusal named or from its text.
 * The vault takes a moment to hear of a change that made older tokens stale.
 */
export function staleWaitMs(said: unknown): number {
  const seconds = typeof said === 'string' ? secondsIn(said) : Number.isFinite(said) ? (said as number) : undefined
  if (seconds === undefined || seconds < 0) return STALE_GRACE_MS
  return Math.min(Math.round(seconds * 1000) + 250, STALE_WAIT_MOST_MS)
}

function secondsIn(text: string): number | undefined {
  const found = /"retry_after"\s*:\s*(\d+(?:\.\d+)?)/.exec(text) ?? /a new token passes in (\d+(?:\.\d+)?) s/.exec(text)
  return found ? Number(found[1]) : undefined
}
