export type PullOptions = {
  /** A save as a person names it. */
  revision?: string
  /** Take what that save changed. */
  changed?: boolean
  /** The files to take from that save. */
  only?: string[]
  /** Bring down more than the download limit. */
  yes?: boolean
  /** A save that the project's notification socket named. */
  ring?: string
  /** The vault's newest save, as a ring told it. */
  ringHead?: string
}

export type PullResult = {
  ok: boolean
  changed: boolean
  code?: string
  error?: string
  detail?: string
  bytes?: number
  limit?: number
  free?: number
  waiting?: string
  taken?: string[]
  keptNeverShare?: string[]
  droppedNeverShare?: string[]
}

/** Brings a copy to the vault's newest save of its branch, or to the save named. */
export async function syncNow(root: string, _options: PullOptions = {}): Promise<PullResult> {
  throw new Error(`not built: ${root}`)
}
