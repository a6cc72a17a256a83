import type { Vault, VaultAccess } from '../store/vault-side.ts'
import type { Bells } from './bells.ts'
import type { Presence } from './presence.ts'
import type { CloudState } from './state/cloud-state.ts'
import type { Switches } from './switches.ts'
import type { TestControl } from './test-control.ts'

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

/** Milliseconds since the epoch, on the cloud's own clock. */
export function now(cloud: { switches: Switches }): number {
  return Date.now() + cloud.switches.clockOffsetMs
}
