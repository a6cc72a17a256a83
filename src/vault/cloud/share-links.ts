export type ShareLink = { origin: string; slug: string }

/** The link that people share. */
export function shareLink(_slug: string): string {
  throw new Error('not built yet')
}

export function parseShareUrl(_link: string): ShareLink | null {
  throw new Error('not built yet')
}

/** Why a web link may not be opened, or null. */
export function webLinkRefusal(_link: string): string | null {
  throw new Error('not built yet')
}

export function vaultRouteOf(_link: ShareLink, _name: string): string {
  throw new Error('not built yet')
}
