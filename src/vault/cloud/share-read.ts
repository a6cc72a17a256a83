import { isRecent } from '../../base/recent.ts'
import { askCloud } from './ask-cloud.ts'
import { signedHeaders } from './client-identity.ts'
import { currentShareCredential } from './credential.ts'
import { resolveHostedAddress } from './resolve-address.ts'
import { forgetVaultJwt, scopedVaultJwt } from './vault-tokens.ts'

const SCOPE_KEPT_MS = 60_000
const MOST_SCOPES = 2000

/** Whose token opens a link: the repository of a private one, none for a public one. */
const scopes = new Map<string, { at: number; repository: string | null }>()

/** Reads one address of a link: a public one as anybody does, a private one with its repository's token. */
export async function shareRead(
  slug: string,
  address: string,
  headers: Record<string, string> = {},
): Promise<Response> {
  const bearer = await shareBearer(slug)
  const answer = await askCloud(address, { headers: { ...(bearer ? signedHeaders(bearer) : {}), ...headers } })
  if (answer.status !== 401) return answer
  if (bearer) forgetVaultJwt(scopes.get(slug)?.repository)
  // A link that was public a moment ago may be private now.
  scopes.delete(slug)
  const fresh = await shareBearer(slug)
  if (!bearer && !fresh) return answer
  await answer.body?.cancel()
  return askCloud(address, { headers: { ...(fresh ? signedHeaders(fresh) : {}), ...headers } })
}

async function shareBearer(slug: string): Promise<string | null> {
  if (currentShareCredential() === '') return null
  const repository = await scopeOf(slug)
  return repository && scopedVaultJwt(repository)
}

async function scopeOf(slug: string): Promise<string | null> {
  const known = scopes.get(slug)
  if (known && isRecent(known.at, SCOPE_KEPT_MS)) return known.repository
  const found = await resolveHostedAddress(slug)
  const repository = found.ok && !found.publicLink ? found.repository : null
  if (found.ok || found.code === 'unknown') {
    scopes.delete(slug)
    scopes.set(slug, { at: Date.now(), repository })
    if (scopes.size > MOST_SCOPES) scopes.delete(scopes.keys().next().value!)
  }
  return repository
}

export function resetForTests(): void {
  scopes.clear()
}
