const FIRST_MS = 5000
const MOST_MS = 60_000

/** When to try again what the vault would not take: ever more rarely, as one in trouble is not helped by more requests. */
export type Slowing = {
  isDue(): boolean
  /** How the last try went. */
  note(failed: boolean): void
  /** There is a reason to try at once. */
  hurry(): void
}

export function slowing(): Slowing {
  let pause = 0
  let dueAt = 0
  return {
    isDue: () => performance.now() >= dueAt,
    note(failed) {
      pause = failed ? Math.min(Math.max(2 * pause, FIRST_MS), MOST_MS) : 0
      dueAt = performance.now() + pause
    },
    hurry() {
      dueAt = 0
    },
  }
}
