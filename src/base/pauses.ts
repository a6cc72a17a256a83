import { setImmediate as nextTurn } from 'node:timers/promises'

const STEP_MS = 10

/** What long work calls between its steps: every few milliseconds the process then does its other things. */
export function pauses(): () => Promise<void> {
  let turnAt = performance.now()
  return async () => {
    if (performance.now() - turnAt < STEP_MS) return
    await nextTurn()
    turnAt = performance.now()
  }
}
