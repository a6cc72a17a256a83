export type SyncOptions = {
  /** A save to go to. */
  revision?: string
  /** Whether the vault is reachable, asked while the sync already runs. */
  reach?: Promise<boolean>
  /** The save that a notification named. */
  ring?: string
}

export type SyncResult = {
  ok: boolean
  changed: boolean
  merged: boolean
  out: string
  /** The vault reported its newest save as none. */
  remoteEmpty?: boolean
  /** The vault's project may be gone. */
  mayBeGone?: boolean
  unreachable?: boolean
}

export async function syncOnce(root: string, options: SyncOptions = {}): Promise<SyncResult> {
  throw new Error(`not built: ${root} ${options.revision}`)
}
