/*
 * Does one round of upkeep for action runs: it starts scheduled ones, then has fateOf judge each
 * open run. That verdict is to leave it alone, offer it again or end it, and reviewRun carries it
 * out.
 */
import { type Cloud, now } from '../cloud-context.ts'
import { openRuns, type Run } from '../state/runs.ts'
import { endRun, offerAgain, type RunEnd } from './runs-in-turn.ts'
import { startScheduled } from './triggers.ts'

const ATTEMPTS_MOST = 3
const OFFERED_MOST_MS = 7 * 24 * 60 * 60 * 1000

/** Starts what is due, and takes runs off machines that are gone. */
export function keepActionsGoing(cloud: Cloud): void {
  try {
    startScheduled(cloud)
    for (const run of openRuns(cloud.state)) reviewRun(cloud, run)
  } catch (error) {
    // It is tried again in a second.
    console.error(error)
  }
}

function reviewRun(cloud: Cloud, run: Run): void {
  const fate = fateOf(cloud, run)
  if (fate === 'offer again') offerAgain(cloud, run)
  else if (fate) endRun(cloud, run, fate)
}

function fateOf(cloud: Cloud, run: Run): RunEnd | 'offer again' | undefined {
  // An offered run without a time counts from 0 and so expires at once.
  const { state, lease, offeredAt = 0 } = run
  const isForgotten = state === 'offered' && offeredAt + OFFERED_MOST_MS < now(cloud)
  if (isForgotten) return { outcome: 'expired', why: 'no machine took it' }
  if (!lease || (state !== 'claimed' && state !== 'saved')) return undefined
  const isLate = lease.ends < now(cloud)
  // With runSilenceMs at 60,000, a machine last heard at 100,000 is given up from 160,001 on, even
  // if its lease runs longer.
  if (!isLate && lease.heard + cloud.switches.runSilenceMs >= now(cloud)) return undefined
  // Its save has landed: only the report is missing.
  if (state === 'saved') return { outcome: 'ok', why: `${lease.name} sent no log` }
  // Lateness is judged before attempts, so a run whose lease ended is never offered again.
  if (isLate) return { outcome: 'expired', why: `${lease.name} ran out of time` }
  // Runs with 1 or 2 attempts get another machine; at 3 they expire.
  if (run.attempts < ATTEMPTS_MOST) return 'offer again'
  return { outcome: 'expired', why: `${lease.name} and others before it went away during the run` }
}
