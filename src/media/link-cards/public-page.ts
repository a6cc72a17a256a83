import { lookup } from 'node:dns/promises'
import { get as getHttp, type IncomingMessage } from 'node:http'
import { get as getHttps } from 'node:https'
import { isIP } from 'node:net'
import { privateAddress } from './private-address.ts'

const MOST_REQUESTS = 4
const SILENCE_MS = 6000
const LONGEST_MS = 30_000
const USER_AGENT = 'Mozilla/5.0 (compatible; VelloranLinkCard/1.0; +https://velloran.example)'

/** How names and servers are reached; tests have another way. */
export type Way = {
  addressesOf(name: string): Promise<string[]>
  /** Asks the server at this very address, whatever the link's name resolves to by now. */
  get(link: URL, address: string, headers: Record<string, string>): Promise<IncomingMessage>
}
type Answer = { page: IncomingMessage; address: URL }

/**
 * Asks a public web server for a page. A link must not lead into the person's own network, where it could meet a router's or
 * a colleague's pages: neither by itself, nor over a redirect, nor by a name that changes its address meanwhile.
 */
export async function publicPage(link: string, kind: string, way: Way): Promise<Answer | undefined> {
  let address = new URL(link)
  for (let request = 1; request <= MOST_REQUESTS; request++) {
    const server = await publicServer(address, way)
    const page =
      server && (await way.get(address, server, { accept: kind, 'user-agent': USER_AGENT }).catch(() => undefined))
    if (!page) return undefined
    const status = page.statusCode ?? 0
    if (status >= 200 && status < 300) return { page, address }
    page.destroy()
    if (status < 300 || status >= 400 || !page.headers.location) return undefined
    address = new URL(page.headers.location, address)
  }
  return undefined
}

async function publicServer(link: URL, way: Way): Promise<string | undefined> {
  const host = link.hostname.replace(/^\[|\]$/g, '')
  const isWeb = ['http:', 'https:'].includes(link.protocol) && ['', '80', '443'].includes(link.port)
  if (!isWeb || link.username || link.password) return undefined
  if (/^localhost\.?$|\.(local|internal|lan)\.?$/i.test(host)) return undefined
  const addresses = isIP(host) ? [host] : await way.addressesOf(host).catch(() => [])
  return addresses.some(privateAddress) ? undefined : addresses[0]
}

export const internet: Way = {
  addressesOf: async name => (await lookup(name, { all: true })).map(({ address }) => address),
  get: (link, address, headers) =>
    new Promise((answered, failed) => {
      const get = link.protocol === 'https:' ? getHttps : getHttp
      const request = get(link, {
        agent: false,
        headers,
        lookup: (_name, { all }, found) =>
          all ? found(null, [{ address, family: isIP(address) }]) : found(null, address, isIP(address)),
        // The second limit is for servers that send a letter every few seconds.
        timeout: SILENCE_MS,
        signal: AbortSignal.timeout(LONGEST_MS),
      })
      request.on('response', answered).on('error', failed)
      request.on('timeout', () => request.destroy(new Error('no answer')))
    }),
}
