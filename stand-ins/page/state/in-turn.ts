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
