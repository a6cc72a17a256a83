import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import type { CloudState } from './cloud-state.ts'
import type { Switches, TestControl } from './test-rules.ts'
import type { Vault, VaultAccess } from './vault-types.ts'

/** All that a route needs of the running cloud. */
export type Cloud = {
  state: CloudState
  vault: Vault
  /** What the vault asks while an engine talks to it. */
  access: VaultAccess
  bells: Bells
  presence: Presence
  switches: Switches
  /** Only in a cloud that was started for tests. */
  control?: TestControl
  /** Where the cloud listens, without a slash at the end. */
  origin: string
}

/** The open notification sockets: of projects, of teams' boards, and of machines that run actions. */
export type Bells = {
  /** Sends a frame to every socket of a project. */
  ring(project: string, frame: Record<string, unknown>): void
  /** The same, but for those who only opened a public link. */
  ringPeople(project: string, frame: Record<string, unknown>): void
  ringBoard(team: string, frame: Record<string, unknown>): void
  ringRunners(team: string, frame: Record<string, unknown>): void
  /** Tells the sockets whose project is gone, or whose token no longer holds. */
  review(): void
  connect(request: IncomingMessage, socket: Duplex, head: Buffer): void
  /** Cuts every connection, as a failing network does. */
  drop(): void
  close(): void
}

/** Which agents are at work, by project and machine. It lives as long as the sockets on which it was said. */
export type Presence = Map<string, Map<string, { holder: Holder; said: Machine }>>
/** A socket on which presence is said, and whose it is. */
export type Holder = { account: string }
export type Machine = { machine: string; name?: string; sessions: Record<string, unknown>[] }

/** Milliseconds since the epoch, on the cloud's own clock. */
export function now(cloud: { switches: Switches }): number {
  return Date.now() + cloud.switches.clockOffsetMs
}
