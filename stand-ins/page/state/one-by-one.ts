/** Takes work that may be asked for before the last is done, as by clicks that follow each other, and loses none of it. */
export function oneByOne(): (work: () => Promise<void>) => Promise<void> {
  let last = Promise.resolve()
  return work => {
    last = last.then(work)
    return last
  }
}
