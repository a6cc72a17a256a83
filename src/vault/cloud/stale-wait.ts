const STALE_GRACE_MS = 5500
const STALE_WAIT_MOST_MS = 10_250

/**
 * How long to wait before a fresh token is worth asking for, from the seconds that a refusal named or from its text.
 * The vault takes a moment to hear of a change that made older tokens stale.
 */
export function staleWaitMs(said: unknown): number {
  const seconds = typeof said === 'string' ? secondsIn(said) : Number.isFinite(said) ? (said as number) : undefined
  if (seconds === undefined || seconds < 0) return STALE_GRACE_MS
  return Math.min(Math.round(seconds * 1000) + 250, STALE_WAIT_MOST_MS)
}

function secondsIn(text: string): number | undefined {
  const found = /"retry_after"\s*:\s*(\d+(?:\.\d+)?)/.exec(text) ?? /a new token passes in (\d+(?:\.\d+)?) s/.exec(text)
  return found ? Number(found[1]) : undefined
}
