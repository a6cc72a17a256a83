import { readFileSync } from 'node:fs'

const LISTENS = '0A'
/** 127.0.0.1 as the kernel writes it, also where IPv6 carries it, and any address. */
const LOOPBACK = /0100007F$/
const ANY = /^0+$/

/** The id of the user whose program answers at a port of 127.0.0.1; undefined for none, and on systems other than Linux. */
export function portOwner(port: number): number | undefined {
  const hex = port.toString(16).toUpperCase().padStart(4, '0')
  const listeners = ['/proc/net/tcp', '/proc/net/tcp6'].flatMap(rowsOf).flatMap(row => {
    const [, local = '', , state, , , , uid] = row.trim().split(/\s+/)
    const [address = '', at] = local.split(':')
    return at === hex && state === LISTENS ? [{ address, uid: Number(uid) }] : []
  })
  const nearest = listeners.find(({ address }) => LOOPBACK.test(address))
  return (nearest ?? listeners.find(({ address }) => ANY.test(address)))?.uid
}

function rowsOf(file: string): string[] {
  try {
    return readFileSync(file, 'latin1').split('\n').slice(1)
  } catch {
    return []
  }
}
