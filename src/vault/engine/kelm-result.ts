import { messageOf } from '../../base/texts.ts'

/** What every engine run answers, whichever way it was made. */
export type KelmResult = {
  /** The engine ended with status 0 and nobody stopped it. */
  ok: boolean
  out: string
}

/** Whether a run failed: the engine may end well although something inside it did not. */
export function hasFailed({ ok, out }: KelmResult): boolean {
  return !ok || /\[error\]/i.test(out)
}

/** The last word of an engine that ended in the middle of a run, as one does that the system stops for want of memory. */
export const BROKEN_OFF = 'kelm stopped before it answered'

/** A run that came to nothing before the engine could say why. */
export function notRun(error: unknown): KelmResult {
  return { ok: false, out: messageOf(error) }
}

/** One engine call, ready to run, or the words of its refusal. */
export type KelmInvocation = ReadyInvocation | { fail: string }

export type ReadyInvocation = {
  fail?: undefined
  bin: string
  args: string[]
  env: NodeJS.ProcessEnv
  /** Present when the run carries a vault token; `repository` is absent for an account-wide or a preset one. */
  minted?: { repository?: string }
  /** Why the run goes without a vault token. */
  mintError?: string
  /** Mints the token that takes this run's place when it nears its end. */
  remint?: () => Promise<string | null>
}

/** The news of the vault that a run follows. */
export type RingRecord = { repository: string; save: unknown }
