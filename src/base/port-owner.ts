import { closeSync, openSync, readSync } from 'node:fs'

const FILES = ['/proc/net/tcp', '/proc/net/tcp6']
const PIECE = 4096
/** Address and port here, the other end's, that it listens, and behind three more fields the user. */
const LISTENER = /: (\w+):(\w{4}) \S+ 0A (?:\S+ +){3}(\d+) /
/** 127.0.0.1 as the kernel writes it, also where IPv6 carries it, and any address. */
const LOOPBACK = /0100007F$/
const ANY = /^0+$/

/** The id of the user whose program answers at a port of this machine; undefined for none, and on systems other than Linux. */
export function portOwner(port: number): number | undefined {
  const hex = port.toString(16).toUpperCase().padStart(4, '0')
  let ofAny: number | undefined
  for (const row of rows()) {
    const [, address = '', at, uid] = LISTENER.exec(row) ?? []
    if (at !== hex) continue
    if (LOOPBACK.test(address)) return Number(uid)
    if (ANY.test(address)) ofAny ??= Number(uid)
  }
  return ofAny
}

/** Read piece by piece: who listens is told first, and thousands of connections may follow. */
function* rows(): Generator<string> {
  const piece = Buffer.alloc(PIECE)
  for (const path of FILES) {
    let file: number | undefined
    let rest = ''
    try {
      file = openSync(path, 'r')
      for (let read = 0; (read = readSync(file, piece)) > 0; ) {
        const whole = (rest + piece.toString('latin1', 0, read)).split('\n')
        rest = whole.pop()!
        yield* whole
      }
    } catch {
    } finally {
      if (file !== undefined) closeSync(file)
    }
  }
}
