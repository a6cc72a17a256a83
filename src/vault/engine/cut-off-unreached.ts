/** What tells that the vault was heard. */
const HEARD = {
  push: /ahead of remote|Pushing \d+ fragment|Pushed |Remote latest revision|nothing to push|up to date/i,
  sync: /Remote latest revision|Sync from remote|Synchronizing to revision|could not read remote revision/i,
}

export type CutOff = {
  signal: AbortSignal | undefined
  /** Each line of the run's output: once the vault was heard the run is no longer cut off. */
  hear(line: string): void
}

/** Stops a transfer early when the vault turns out to be out of reach and has not been heard by then. */
export function cutOffUnreached(reach: Promise<boolean> | undefined, verb: keyof typeof HEARD): CutOff {
  const stop = new AbortController()
  let heard = false
  reach?.then(
    reachable => {
      if (!reachable && !heard) stop.abort()
    },
    () => {},
  )
  return {
    signal: reach && stop.signal,
    hear: line => {
      heard ||= HEARD[verb].test(line)
    },
  }
}
