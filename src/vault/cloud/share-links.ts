import { isId } from '../../base/ids.ts'
import { isRecent } from '../../base/times.ts'
import { askCloud } from './ask-cloud.ts'
import { askSite } from './ask-site.ts'
import { signedHeaders } from './client-identity.ts'
import { currentShareCredential } from './credential.ts'
import { foreignAddressRefusal, keptOrigins } from './origins.ts'
import { resolveHostedAddress } from './resolve-address.ts'
import { forgetVaultJwt, MINT_TIMEOUT_MS, scopedVaultJwt } from './vault-tokens.ts'

/** A link that people share, as its files are read: from the share site, or from the link's own server. */
export type ShareLink = { origin: string; slug: string }

const WEB_LINK = /^(https?:\/\/[^/]+)\/([sf])\/([a-z0-9][a-z0-9-]{0,62})\/?$/i

/** The branch that a share link shows. */
export const DEFAULT_BRANCH_NAME = 'main'

/** The link that people share. */
export function shareLink(slug: string): string {
  return `${keptOrigins().link}/s/${slug}`
}

export function parseShareUrl(link: string): ShareLink | null {
  const [, origin = '', letter = '', slug = ''] = WEB_LINK.exec(withoutQuery(link)) ?? []
  if (slug === '' || foreignAddressRefusal(origin, 'web') !== null) return null
  return { origin: letter.toLowerCase() === 's' ? keptOrigins().share : origin, slug }
}

/** Why a web link may not be opened, or null. */
export function webLinkRefusal(link: string): string | null {
  const origin = /^https?:\/\/[^/]+/i.exec(withoutQuery(link))?.[0]
  const refusal = origin === undefined ? null : foreignAddressRefusal(origin, 'web')
  return refusal && `that link cannot be opened: ${refusal}`
}

/** Where a link tells of itself: its listing, its newest saves, its archives. */
export function vaultRouteOf({ origin, slug }: ShareLink, name: string): string {
  return `${origin}/f/${slug}/.vault/${name}`
}

/** The part of a link that names its project. */
export function withoutQuery(link: string): string {
  return link.trim().split(/[?#]/, 1)[0] ?? ''
}

export const NOT_ADMIN = 'not_admin'
const WHO_GIVES_LINKS =
  "only the team's owner and admins give a project a public link (its policy can let editors too). Ask one of them."
export const notAdminRefusal = `Nothing was sent: ${WHO_GIVES_LINKS}`
export const NOT_ADMIN_NO_LINK =
  "It was made without a public link: only the team's owner and admins give one (its policy can let editors too). Ask one of them."

type AccessSet = { ok: true } | { ok: false; error: string; code?: string }

/** Sets whether anyone with its link may open a project. */
export async function setVaultAccess(
  repository: string,
  fields: { publicLink?: boolean },
  { name }: { name?: string | undefined } = {},
): Promise<AccessSet> {
  if (!isId(repository)) return { ok: false, error: 'bad repository id' }
  const set = await askSite(`${keptOrigins().auth}/api/vault/access`, {
    body: { repositoryId: repository, ...fields, name },
    timeoutMs: MINT_TIMEOUT_MS,
    signIn: 'sign in to switch this project between private and public',
    refused: status => `private or public could not be confirmed (${status})`,
    unreached: 'could not reach the share service: ',
  })
  return !set.ok && set.code === NOT_ADMIN && fields.publicLink ? { ...set, error: WHO_GIVES_LINKS } : set
}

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
