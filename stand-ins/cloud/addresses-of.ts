/** The variables that point a process at a cloud. */
export function addressesOf(origin: string): Record<string, string> {
  return {
    VELLORAN_AUTH_ORIGIN: origin,
    VELLORAN_API_ORIGIN: origin,
    VELLORAN_LINK_ORIGIN: origin,
    VELLORAN_SHARE_ORIGIN: origin,
    VELLORAN_HUB_ORIGIN: origin,
    VELLORAN_VAULT_URL: origin.replace('http:', 'velloran:'),
    VELLORAN_UI_MANIFEST: `${origin}/ui/latest.json`,
    VORNIDE_API_BASE: origin,
  }
}
