import { setImmediate as nextTurn } from 'node:timers/promises'

const STEP_MS = 10

let turnAt = 0

/** Long work calls it between its steps: every few milliseconds the process then does its other things. */
export async function pause(): Promise<void> {
  if (performance.now() - turnAt < STEP_MS) return
  await nextTurn()
  turnAt = performance.now()
}

/** Does something to each, with pauses. */
export async function inSteps<Item>(items: Iterable<Item>, step: (item: Item) => void): Promise<void> {
  for (const item of items) {
    await pause()
    step(item)
  }
}
