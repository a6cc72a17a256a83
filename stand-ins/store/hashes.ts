import type { Hash } from 'node:crypto'

/** Loaded by the first use: to load it costs a short run, which hashes nothing, more than all its own work. */
let loaded: typeof import('node:crypto') | undefined
const crypto = () => (loaded ??= process.getBuiltinModule('node:crypto'))

/** The SHA-256 of bytes or text, in hex: the name of everything that the store holds. */
export function hashOf(bytes: Uint8Array | string): string {
  return crypto().hash('sha256', bytes, 'hex')
}

/** The same for what comes in parts. */
export function openHash(): Hash {
  return crypto().createHash('sha256')
}

/** A new id of a file, a branch or a repository. Callers read one that begins with eight zeros as a file that is gone. */
export function newId(): string {
  for (;;) {
    const id = crypto().randomBytes(16).toString('hex')
    if (!id.startsWith('00000000')) return id
  }
}
