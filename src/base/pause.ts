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

/** Maps a list with at most `most` steps under way at once; the answers keep the list's order. */
export async function fewAtATime<Item, Answer>(
  items: readonly Item[],
  most: number,
  step: (item: Item) => Promise<Answer>,
): Promise<Answer[]> {
  const answers = new Array<Answer>(items.length)
  let next = 0
  const work = async () => {
    while (next < items.length) {
      const at = next++
      answers[at] = await step(items[at]!)
    }
  }
  await Promise.all(Array.from({ length: Math.min(most, items.length) }, work))
  return answers
}

/** Makes what runs steps with at most so many of them under way at once; the others wait their turn. */
export function atMost(most: number): <Answer>(step: () => Promise<Answer>) => Promise<Answer> {
  const waiting: (() => void)[] = []
  let running = 0
  return async step => {
    if (running < most) running++
    else await new Promise<void>(begin => waiting.push(begin))
    try {
      return await step()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else running--
    }
  }
}
