/** How a commit ended, with the engine's output or our own words. */
export type CommitRun = { ok: boolean; out: string }

/** One save of everything staged, or of the named paths only. */
export async function commitVersion(_root: string, _message: string, _options?: CommitOptions): Promise<CommitRun> {
  throw new Error('not built')
}

export type CommitOptions = {
  timeoutMs?: number
  offline?: boolean
  /** Project paths: only these are saved. */
  paths?: readonly string[]
  /** Further metadata of the save, as keys and values. */
  metadata?: Record<string, string>
}
