import { engineSaid, type Meaning } from '../../engine/said.ts'

export type CutOff = {
  signal: AbortSignal | undefined
  /** Each line of the run's output: once the vault was heard the run is no longer cut off. */
  hear(line: string): void
}

/** Stops a transfer early when the vault turns out to be out of reach and has not been heard by then. */
export function cutOffUnreached(reach: Promise<boolean> | undefined, sign: Meaning): CutOff {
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
      heard ||= engineSaid(line, sign)
    },
  }
}
