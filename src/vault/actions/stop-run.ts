import { LONGEST_TIMER_MS } from '../../base/time-limit.ts'
import { timeoutOf } from '../rules/run-timeout.ts'
import type { RunClaim } from './run-claim.ts'
import type { RunEnd } from './run-log.ts'
import type { CloudAnswer } from './runner-cloud.ts'

const BEAT_MS = 30_000
/** A run stops this long before its lease ends, so that it can still report. */
const LEAD_MS = 30_000

const LOOK_MS = 1000
/** Timers stand still while a machine sleeps, and the cloud gives its run to another: it asks at once when it wakes. */
const ASLEEP_MS = 10_000

/** Why a run must not go on: its lease nearly ends, another machine has it, or its branch has a newer save. */
type StopReason = 'late' | 'lease' | 'moved'

export type RunGuards = { readonly stop: StopReason | undefined; end(): void }

/** How long a run that was claimed just now may take. */
export function leaseLeftMs({ expires_at, ask }: RunClaim): number {
  const left = expires_at * 1000 - LEAD_MS - Date.now()
  // A new lease can't have ended: then this computer's clock is wrong.
  return left > 0 ? left : timeoutOf(ask.def) * 60_000
}

/** Keeps a claim alive and says when its run must stop, at once to `onStop`. */
export function guardRun(
  claim: RunClaim,
  beat: ((claim: RunClaim) => Promise<CloudAnswer>) | undefined,
  onStop: () => void,
  beatMs = BEAT_MS,
): RunGuards {
  let stop: StopReason | undefined
  const stopFor = (reason: StopReason) => {
    stop ??= reason
    onStop()
  }
  const end = setTimeout(() => stopFor('late'), Math.min(leaseLeftMs(claim), LONGEST_TIMER_MS))
  let lookedAt = Date.now()
  let beatAt = lookedAt
  let hasSlept = false
  const look = async () => {
    const now = Date.now()
    hasSlept ||= now - lookedAt > ASLEEP_MS
    lookedAt = now
    if (!beat || (!hasSlept && now - beatAt < beatMs)) return
    beatAt = now
    const answer = await beat(claim).catch(() => null)
    if (answer?.ok && typeof answer.save === 'string' && answer.save !== claim.ask.save) stopFor('moved')
    const isGone = answer?.ok === false && answer.code === 'lease_gone'
    if (isGone) stopFor('lease')
    if (answer?.ok || isGone) hasSlept = false
  }
  const looking = setInterval(look, Math.min(LOOK_MS, beatMs))
  return {
    get stop() {
      return stop
    },
    end() {
      clearTimeout(end)
      clearInterval(looking)
    },
  }
}

/** The run belongs to the machine that has the lease now, which reports it. */
export const LAPSED: RunEnd = {
  outcome: 'failed',
  why: "this machine's lease on the run lapsed; another machine has it now",
}

export function stoppedEnd({ ask }: RunClaim, reason: StopReason): RunEnd {
  if (reason === 'lease') return LAPSED
  if (reason === 'moved') return { outcome: 'stale', why: 'the branch moved while the run was going' }
  return { outcome: 'failed', why: `it ran past its ${timeoutOf(ask.def)} minute timeout and was stopped` }
}
