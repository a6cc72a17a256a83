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
