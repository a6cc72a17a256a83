import { median } from './median.mjs'

/** How long the work takes, in milliseconds. */
export function timed(work) {
  const start = performance.now()
  work()
  return performance.now() - start
}

/** The same of work that is done so many times, at the median; it is handed the number of each time. */
export async function usuallyTakes(times, work) {
  const all = []
  for (let n = 0; n < times; n++) {
    const start = performance.now()
    await work(n)
    all.push(performance.now() - start)
  }
  return median(all)
}
