import { asFields, fieldsOf } from '../../base/json-of.ts'
import { withTimeLimit } from '../../base/time-limit.ts'
import { askCloud, textOfAnswer } from './ask-cloud.ts'
import { updateRequired } from './client-floor.ts'
import { signedHeaders } from './client-identity.ts'
import { currentShareCredential } from './credential.ts'
import { vaultHttpsBase } from './origins.ts'
import { forgetVaultJwt, mintRefused, mintTakenDown, signInRefused, vaultJwt } from './vault-tokens.ts'
import { UNREACHABLE_CHANGE } from './vault-words.ts'

const TIMEOUT_MS = 20_000

export const SIGN_IN_FIRST = 'sign in first'

export type VaultAnswer = { status: number; text: string }
export type TaggedAnswer = VaultAnswer & { etag: string | null }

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

export type VaultRequest = { method?: string; headers?: Record<string, string>; body?: string; timeoutMs?: number }

/** Any request to one of a repository's routes. It is made once more, with a fresh token, when the vault says that the token is stale. */
export async function vaultAsk(
  repository: string,
  route: string,
  { timeoutMs = TIMEOUT_MS, ...request }: VaultRequest,
  signal?: AbortSignal,
): Promise<TaggedAnswer> {
  for (let attempt = 1; ; attempt++) {
    const token = await vaultJwt(repository)
    if (token === null) throw new Error(whyNoToken(repository))
    const headers = { ...signedHeaders(token), ...request.headers }
    const address = `${vaultHttpsBase()}/v1/repositories/${repository}/${route}`
    const { answer, text } = await withTimeLimit(timeoutMs, signal, async limit => {
      const answer = await askCloud(address, { ...request, headers, signal: limit })
      return { answer, text: await textOfAnswer(answer) }
    })
    if (attempt > 1 || !isStaleAnswer(answer.status, text)) {
      return { status: answer.status, text, etag: answer.headers.get('etag') }
    }
    forgetVaultJwt(repository)
  }
}

/** Whether the vault refused a token because the person's rights have changed since it was made. */
export function isStaleAnswer(status: number, text = ''): boolean {
  return status === 401 && /token_stale|changed since this token was minted/.test(text)
}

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
