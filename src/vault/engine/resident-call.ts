import type { KelmResult } from './kelm-result.ts'
import type { RingRecord } from './kelm-stream.ts'

export type ResidentOptions = {
  /** Which kind of resident takes the call; "json" when absent. */
  mode?: 'json' | 'text'
  onLine?: ((line: string) => void) | undefined
  /** The vault token of an online call. */
  token?: string | undefined
  /** The call may not be made elsewhere once a resident has taken it. */
  once?: boolean
  ring?: RingRecord | undefined
  /** Filled with the operation that ends the call while it runs. */
  stopper?: Stopper | undefined
}

export type Stopper = { stop?: () => void }

/**
 * Hands a prepared call to a resident engine of this process, or over the pipe to one of another process. No answer
 * means that the run is to be made another way.
 */
export async function residentCall(
  _folder: string,
  _args: string[],
  _timeoutMs: number,
  _options: ResidentOptions = {},
): Promise<KelmResult | undefined> {
  throw new Error('being written')
}

/** The `--json diff` of a copy through a resident engine, or nothing when none is to be had. */
export async function residentDiffJson(_folder: string, _wanted = true): Promise<KelmResult | undefined> {
  throw new Error('being written')
}
