import { lookup } from 'node:dns/promises'
import { get as getHttp, type IncomingMessage } from 'node:http'
import { get as getHttps } from 'node:https'
import { BlockList, isIP, isIPv4, isIPv6 } from 'node:net'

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

/** Addresses of somebody's own network, of documents and of nobody. */
const IPV4 = [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.0.2.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/3',
]
const IPV6 = ['fc00::/7', 'fe80::/10', 'fec0::/10', 'ff00::/8', '2001:db8::/32']
/** What stands before an IPv4 address that an IPv6 address carries at its end. */
const CARRIERS = ['::', '::ffff:', '64:ff9b::']

let list: BlockList | undefined

/** Whether a request there could meet something in the person's own network. What is no address counts as such, too. */
export function privateAddress(text: string): boolean {
  const address = text.trim().replace(/^\[|\]$|%.*$/g, '')
  list ??= privateAddresses()
  return isIPv4(address) ? list.check(address) : !isIPv6(address) || list.check(address, 'ipv6')
}

function privateAddresses(): BlockList {
  const all = new BlockList()
  for (const range of IPV4) {
    const [address, bits] = parts(range)
    all.addSubnet(address, bits)
    for (const carrier of CARRIERS) all.addSubnet(carrier + address, 96 + bits, 'ipv6')
    const [a = 0, b = 0, c = 0, d = 0] = address.split('.').map(Number)
    // 6to4 carries it right after its first group.
    all.addSubnet(`2002:${(a * 256 + b).toString(16)}:${(c * 256 + d).toString(16)}::`, 16 + bits, 'ipv6')
  }
  for (const range of IPV6) all.addSubnet(...parts(range), 'ipv6')
  return all
}

function parts(range: string): [address: string, bits: number] {
  const [address = '', bits] = range.split('/')
  return [address, Number(bits)]
}
