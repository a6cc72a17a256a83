import { createHash } from 'node:crypto'
import { hostname } from 'node:os'
import { vaultHost } from './vault-host.ts'

/** This machine's id: the same as long as its host name and data folder stay. */
export function machineId(): string {
  return createHash('sha256').update(`${hostname()}|${vaultHost().userDataDir()}`).digest('hex').slice(0, 16)
}
