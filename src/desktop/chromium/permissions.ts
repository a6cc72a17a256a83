import type { PermissionRule } from '../desktop.ts'
import { fromBrowser } from './addresses.ts'
import type { Session } from './protocol.ts'

/** What pages can ask for, as the browser names it and as the rule knows it. */
const KNOWN: Array<[browsers: string, name: string, media?: string]> = [
  ['clipboard-write', 'clipboard-sanitized-write'],
  ['clipboard-read', 'clipboard-read'],
  ['camera', 'media', 'video'],
  ['microphone', 'media', 'audio'],
  ['notifications', 'notifications'],
  ['geolocation', 'geolocation'],
  ['midi', 'midi'],
  ['storage-access', 'storage-access'],
  ['idle-detection', 'idle-detection'],
  ['local-fonts', 'local-fonts'],
  ['window-management', 'window-management'],
  ['display-capture', 'display-capture'],
]

/** A browser asks nobody from outside: the rule is asked for each name ahead, before the first page of an origin. */
export async function settlePermissions(browser: Session, origin: string, rule: PermissionRule): Promise<void> {
  const settled = KNOWN.map(([browsers, name, media]) => {
    const may = rule({ name, address: fromBrowser(`${origin}/`), media: media ? [media] : [], wanted: false })
    const setting = may ? 'granted' : 'denied'
    // A browser of another version may not know the name.
    return browser.send('Browser.setPermission', { origin, permission: { name: browsers }, setting }).catch(() => {})
  })
  await Promise.all(settled)
}
