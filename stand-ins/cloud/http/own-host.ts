import type { IncomingMessage } from 'node:http'

/**
 * Whether a request was meant for this computer. A web page can have its own address point here, and would then pass for
 * a page of the cloud's; its requests still name that address.
 */
export function isOwnHost({ headers }: Pick<IncomingMessage, 'headers'>): boolean {
  return /^(?:127\.0\.0\.1|localhost|\[::1\])(?::\d+)?$/i.test(headers.host ?? '')
}
