import type { Caller } from '../desktop/desktop.ts'
import { isInFolder } from '../install/path-key.ts'

/** The page of the connector program, which has a window of its own. */
export const CONNECTOR_ORIGIN = 'http://127.0.0.1:9147'

/** What the page's documents may load and do, sent with each of them. */
export const APP_CSP = [
  "default-src 'self'",
  "script-src 'self' 'unsafe-inline' 'wasm-unsafe-eval'",
  "worker-src 'self' blob:",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob: https: http://127.0.0.1:*",
  "media-src 'self' data: blob: https: http://127.0.0.1:*",
  "font-src 'self' data:",
  "connect-src 'self' blob: data: https: wss: http://127.0.0.1:* ws://127.0.0.1:*",
  "frame-src 'self' blob: https: http://127.0.0.1:*",
  "object-src 'none'",
  "base-uri 'none'",
  "frame-ancestors 'none'",
].join('; ')

/** Players of video sites that may stand in a page: full screen and protected films are theirs. */
const EMBEDS: ReadonlySet<string> = new Set(['https://www.youtube-nocookie.com', 'https://player.vimeo.com'])

/** Origins that may call only some channels. */
const ipcLimits: ReadonlyMap<string, RegExp> = new Map([
  [CONNECTOR_ORIGIN, /^connector:win-(minimize|maximize|close)$/],
])

/** Scheme, host and port of an address; empty when it has no host or is none. */
export function originOf(address: string): string {
  const url = addressOf(address)
  return url?.host ? `${url.protocol}//${url.host}`.toLowerCase() : ''
}

/** Whether the main window may go to an address: only within its own page. */
export function windowMayGo(address: string, appOrigin: string): boolean {
  return appOrigin !== '' && originOf(address) === appOrigin
}

/** Whether a frame inside the page may go to an address. */
export function frameMayGo(address: string, appOrigin: string): boolean {
  if (address === 'about:blank' || address === 'about:srcdoc') return true
  return addressOf(address)?.protocol === 'https:' || windowMayGo(address, appOrigin)
}

/** Whether a page at this address gets a permission of the browser. */
export function permitted(permission: string, address: string, appOrigin: string, media: string[] = []): boolean {
  const origin = originOf(address)
  if (origin === '') return false
  if (origin === appOrigin) {
    // The camera, never with its microphone.
    if (permission === 'media') return media.length > 0 && media.every(kind => kind === 'video')
    return permission === 'clipboard-sanitized-write' || permission === 'fullscreen'
  }
  return EMBEDS.has(origin) && (permission === 'fullscreen' || permission === 'mediaKeySystem')
}

/** Whether a path is the folder or lies inside it. */
export function insideDir(folder: string, path: string, platform?: NodeJS.Platform): boolean {
  return isInFolder(path, folder, platform)
}

function addressOf(text: string): URL | undefined {
  return URL.canParse(text) ? new URL(text) : undefined
}

/** Judges every call of every channel, see `channels.guard` of the desktop. Only the application's own page gets through. */
export function senderRefusal(appOrigin: string): (caller: Caller, channel: string) => string | undefined {
  const allowed = [appOrigin, CONNECTOR_ORIGIN]
  return ({ address, main }, channel) => {
    const refusal = ipcRefusal(address, main, allowed, channel)
    if (refusal) console.warn(`[ipc] ${channel}: ${refusal}`)
    return refusal
  }
}

/** Why a call is refused, or nothing. */
function ipcRefusal(
  address: string | undefined,
  isMainFrame: boolean,
  allowed: string[],
  channel: string,
): string | undefined {
  if (!address) return 'refused: the frame that asked is gone'
  if (!isMainFrame) return 'refused: a frame inside the page may not call the app'
  const origin = originOf(address)
  if (origin === '' || !allowed.includes(origin)) return `refused: ${origin || 'that page'} may not call the app`
  if (ipcLimits.get(origin)?.test(channel) === false) return `refused: ${origin} may call only its own window's buttons`
  return undefined
}
