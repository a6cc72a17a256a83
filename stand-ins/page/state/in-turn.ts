const AT_ONCE = 4
const waiting: (() => void)[] = []
let running = 0

/** Small pictures and older versions load a few at a time; whether one is still wanted is asked when its turn comes. */
export async function inTurn<T>(load: () => Promise<T>, isWanted = () => true): Promise<T | undefined> {
  if (running >= AT_ONCE) await new Promise<void>(start => waiting.push(start))
  else running++
  try {
    return isWanted() ? await load() : undefined
  } finally {
    const next = waiting.shift()
    if (next) next()
    else running--
  }
}

/** Takes work that may be asked for before the last is done, as by clicks that follow each other, and loses none of it. */
export function oneByOne(): (work: () => Promise<void>) => Promise<void> {
  let last = Promise.resolve()
  return work => {
    last = last.then(work)
    return last
  }
}

/**
 * Runs once at a time: a call that comes meanwhile has it run once more afterwards, since what it wants to see may have
 * changed after the first one looked.
 */
export function onceMore(work: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | undefined
  let isAsked = false
  const run = async () => {
    do {
      isAsked = false
      await work()
    } while (isAsked)
  }
  return () => {
    isAsked = true
    running ??= run().finally(() => {
      running = undefined
    })
    return running
  }
}
