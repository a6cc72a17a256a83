/** What is done with one period, and the timer that it shares. */
type Round = { steps: Set<() => void>; timer: NodeJS.Timeout }

const rounds = new Map<number, Round>()

/**
 * Does something every so often, together with all else of the same period, so that the process wakes once for all of
 * it: a new step waits for the others' next time. Keeps no process alive. Answers what ends it.
 */
export function every(ms: number, step: () => void): () => void {
  const round = rounds.get(ms) ?? newRound(ms)
  // One function may be given twice.
  const own = () => step()
  round.steps.add(own)
  return () => {
    round.steps.delete(own)
    if (round.steps.size > 0 || rounds.get(ms) !== round) return
    clearInterval(round.timer)
    rounds.delete(ms)
  }
}

function newRound(ms: number): Round {
  const steps = new Set<() => void>()
  const timer = setInterval(() => {
    for (const step of steps) step()
  }, ms).unref()
  const round = { steps, timer }
  rounds.set(ms, round)
  return round
}
