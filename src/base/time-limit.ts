/** A longer timer would end at once. */
export const LONGEST_TIMER_MS = 2 ** 31 - 1

/**
 * Does something under a signal that aborts after a time, or together with another signal. `AbortSignal.any` won't do:
 * the garbage collection can take the time limit out of it, and a silent host is then waited for without end.
 */
export async function withTimeLimit<Answer>(
  ms: number,
  outer: AbortSignal | undefined,
  work: (signal: AbortSignal) => Promise<Answer>,
): Promise<Answer> {
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(new DOMException('it took too long', 'TimeoutError')), ms)
  const stop = () => limit.abort(outer?.reason)
  if (outer?.aborted) stop()
  outer?.addEventListener('abort', stop)
  try {
    return await work(limit.signal)
  } finally {
    clearTimeout(timer)
    outer?.removeEventListener('abort', stop)
  }
}

/** What a promise brings, or nothing when the time is up first. */
export async function within<Value>(promise: Promise<Value>, ms: number): Promise<Value | undefined> {
  let timer: NodeJS.Timeout | undefined
  const up = new Promise<undefined>(resolve => {
    timer = setTimeout(() => resolve(undefined), ms)
  })
  try {
    return await Promise.race([promise, up])
  } finally {
    clearTimeout(timer)
  }
}
