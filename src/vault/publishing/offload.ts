export type OffloadState = {
  unpushedAt?: number | undefined
  pendingVerdict?: unknown
  local: string | null
  remote: string | null
  localOnRemote: boolean
}

export type Offloaded = { ok: true; cloudName?: string } | { ok: false; error: string; code?: string }

/** What would be lost if this machine's copy went now; null when the vault holds it all. */
export function offloadRefusal(_state: OffloadState): string | null {
  throw new Error('not built yet')
}

/** Deletes this machine's copy of a cloud project. */
export function uninstallLocal(_folder: string, _force?: boolean): Promise<Offloaded> {
  throw new Error('not built yet')
}
