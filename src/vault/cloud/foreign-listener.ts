import { portOwner } from '../../base/port-owner.ts'

const LOOPBACK: Record<string, readonly ('127.0.0.1' | '::1')[]> = {
  localhost: ['127.0.0.1', '::1'],
  '127.0.0.1': ['127.0.0.1'],
  '[::1]': ['::1'],
}

/**
 * Why nothing may be told to an address on this machine: another person's program has taken the port while the cloud
 * did not run here. Undefined for every other address, and where the system does not say whose program listens.
 */
export function foreignListener(address: string): string | undefined {
  if (!URL.canParse(address)) return undefined
  const { hostname, host, port } = new URL(address)
  const isOthers = (ip: '127.0.0.1' | '::1') => ![undefined, process.getuid?.()].includes(portOwner(Number(port), ip))
  if (!LOOPBACK[hostname.toLowerCase()]?.some(isOthers)) return undefined
  return `another person's program listens at ${host}, where the cloud on this computer was`
}

/** `fetch` for the cloud's addresses, to which requests carry what only the cloud may read. */
export async function fetchFromCloud(address: string, request?: RequestInit): Promise<Response> {
  const foreign = foreignListener(address)
  if (foreign !== undefined) throw new Error(foreign)
  return fetch(address, request)
}
