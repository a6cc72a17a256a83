import { asFields, fieldsOf } from '../../base/json-of.ts'
import { askCloud } from './ask-cloud.ts'
import {
  askWithToken,
  type TaggedAnswer,
  type TokenRequest,
  type TokenSource,
  type VaultAnswer,
} from './ask-with-token.ts'
import { signedHeaders } from './client-identity.ts'
import { currentShareCredential } from './credential.ts'
import { vaultHttpsBase } from './origins.ts'
import { UNREACHABLE_CHANGE } from './unreachable-words.ts'
import { updateRequired } from './update-required.ts'
import { forgetVaultJwt, mintRefused, mintTakenDown, signInRefused, vaultJwt } from './vault-tokens.ts'

const TIMEOUT_MS = 20_000

export const SIGN_IN_FIRST = 'sign in first'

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
