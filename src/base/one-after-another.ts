/** Runs what it is given one after another: each begins once those before it have ended, however they did. */
export function oneAfterAnother(): <Made>(make: () => Promise<Made>) => Promise<Made> {
  let last: Promise<unknown> = Promise.resolve()
  return make => {
    const mine = last.then(make)
    last = mine.catch(() => {})
    return mine
  }
}
