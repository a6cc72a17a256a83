import { BlockList, isIPv4, isIPv6 } from 'node:net'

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
