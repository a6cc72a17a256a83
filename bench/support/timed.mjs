/** How long the work takes, in milliseconds. */
export function timed(work) {
  const start = performance.now()
  work()
  return performance.now() - start
}
