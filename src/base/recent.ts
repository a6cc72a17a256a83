/** Whether a moment is less than `ms` ago. One that lies ahead is not: the clock was set back since. */
export function isRecent(at: number, ms: number, now = Date.now()): boolean {
  // A file's time has parts of a millisecond, which the clock's has not.
  return Math.floor(at) <= now && now - at < ms
}
