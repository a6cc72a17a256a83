import type { Caller } from '../desktop/desktop.ts'
import { originOf } from './web-guard.ts'

/** The page of the connector program, which has a window of its own. */
export const CONNECTOR_ORIGIN = 'http://127.0.0.1:9147'

/** Origins that may call only some channels. */
const ipcLimits: ReadonlyMap<string, RegExp> = new Map([
  [CONNECTOR_ORIGIN, /^connector:win-(minimize|maximize|close)$/],
])

/** Judges every call of every channel, see `channels.guard` of the desktop. Only the application's own page gets through. */
export function senderRefusal(appOrigin: string): (caller: Caller, channel: string) => string | undefined {
  const allowed = [appOrigin, CONNECTOR_ORIGIN]
  return ({ address, main }, channel) => {
    const refusal = ipcRefusal(address, main, allowed, channel, ipcLimits)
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
  limits: ReadonlyMap<string, RegExp>,
): string | undefined {
  if (!address) return 'refused: the frame that asked is gone'
  if (!isMainFrame) return 'refused: a frame inside the page may not call the app'
  const origin = originOf(address)
  if (origin === '' || !allowed.includes(origin)) return `refused: ${origin || 'that page'} may not call the app`
  if (limits.get(origin)?.test(channel) === false) return `refused: ${origin} may call only its own window's buttons`
  return undefined
}
