import type { KelmResult } from './kelm-result.ts'

export type RingRecord = { repository: string; save: unknown }

export type StreamOptions = {
  offline?: boolean
  /** The run is stopped when this has passed, however lively it is. No ceiling when absent. */
  ceilingMs?: number
  /** The run is stopped after this long without output. */
  idleMs?: number
  onLine?: ((line: string) => void) | undefined
  /** Aborting stops the run as over the download limit. */
  signal?: AbortSignal | undefined
  /** Further environment of the engine; such a run is always a process of its own. */
  env?: Record<string, string> | undefined
  /** The news that a notification brought and that this run follows. */
  ring?: RingRecord | undefined
  /** The repository the vault token is for, when the folder is not, or not yet, a copy of it. */
  scopeTo?: string | undefined
}

/** Runs the engine and hands over each line as it comes; the answer's `out` keeps the last 60 lines. */
export async function kelmStream(_root: string, _args: string[], _options: StreamOptions = {}): Promise<KelmResult> {
  throw new Error('being written')
}

/** A long stage or commit: no ceiling, stopped after 30 minutes without output. */
export async function kelmWorking(_root: string, _args: string[], _offline: boolean): Promise<KelmResult> {
  throw new Error('being written')
}
