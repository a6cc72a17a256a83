const RETRY_MS = 15_000
const RETRY_MOST_MS = 600_000

/** How long to wait before the next push is tried, or null when trying again is no use. */
export function pushRetryAfter(tries: number, conflicted: boolean, refused: boolean): number | null {
  if (conflicted || refused) return null
  return Math.min(RETRY_MS * 2 ** (Math.max(1, tries) - 1), RETRY_MOST_MS)
}
