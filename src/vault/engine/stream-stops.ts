export type StopOptions = { ceilingMs: number; idleMs?: number; signal?: AbortSignal | undefined }

/** What ends a streamed run from outside, with the reason as its last line. */
type StreamStops = {
  /** Output came: the wait for it begins anew. */
  heard(): void
  /** Ends the watch; answers why the run was stopped, if it was. */
  end(): string | undefined
}

export const OVER_LIMIT = 'stopped: over the download limit'

/** Watches over a streamed run; `stop` is to end it. A later reason takes the place of an earlier one. */
export function streamStops({ ceilingMs, idleMs, signal }: StopOptions, stop: () => void): StreamStops {
  let reason: string | undefined
  const because = (why: string) => () => {
    reason = why
    stop()
  }
  const aborted = because(OVER_LIMIT)
  signal?.addEventListener('abort', aborted)
  const ceiling = setTimeout(because(ceilingWords(ceilingMs)), ceilingMs)
  const idle = idleMs ? setTimeout(because(`stopped: nothing moved for ${minutes(idleMs)} minutes`), idleMs) : undefined
  return {
    heard: () => void idle?.refresh(),
    end() {
      signal?.removeEventListener('abort', aborted)
      clearTimeout(ceiling)
      clearTimeout(idle)
      return reason
    },
  }
}

function ceilingWords(ceilingMs: number): string {
  return `stopped after ${minutes(ceilingMs)} minutes`
}

function minutes(ms: number): number {
  return Math.round(ms / 60_000)
}
