import { foreignAddressRefusal, keptOrigins } from './origins.ts'

/** A link that people share, as its files are read: from the share site, or from the link's own server. */
export type ShareLink = { origin: string; slug: string }

const WEB_LINK = /^(https?:\/\/[^/]+)\/([sf])\/([a-z0-9][a-z0-9-]{0,62})\/?$/i

export const NOT_ADMIN = 'not_admin'
export const WHO_GIVES_LINKS =
  "only the team's owner and admins give a project a public link (its policy can let editors too). Ask one of them."
export const notAdminRefusal = `Nothing was sent: ${WHO_GIVES_LINKS}`
export const NOT_ADMIN_NO_LINK =
  "It was made without a public link: only the team's owner and admins give one (its policy can let editors too). Ask one of them."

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
