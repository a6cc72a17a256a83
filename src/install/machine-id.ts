import { createHash } from 'node:crypto'
import { hostname } from 'node:os'
import { userName } from '../base/user-name.ts'
import { vaultHost } from './vault-host.ts'

/** This machine's id: the same as long as its host name and data folder stay. */
export function machineId(): string {
  return createHash('sha256').update(`${hostname()}|${vaultHost().userDataDir()}`).digest('hex').slice(0, 16)
}

/** The name said with this machine's presence, or null when there is none. */
export function personName(): string | null {
  return (process.env.VELLORAN_PERSON_NAME ?? userName())?.slice(0, 120) || null
}
