/** Whether a moment is less than `ms` ago. One that lies ahead is not: the clock was set back since. */
export function isRecent(at: number, ms: number, now = Date.now()): boolean {
  return at <= now && now - at < ms
}
