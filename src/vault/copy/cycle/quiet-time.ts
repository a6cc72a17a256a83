export const IDLE_DEFAULT_MS = 180_000
export const IDLE_FLOOR_MS = 15_000
export const IDLE_CEIL_MS = 1_800_000

/** Why the changed names are not known: the watch lost them, or there were too many. */
export type Overflow = 'watch' | 'most'

/** The project's quiet time, as the watcher clamped it. */
export function setQuietTime(_root: string, _idleMs: number): void {
  throw new Error('not built')
}

/** The watch reported a change without a name: the next checkpoint scans the whole folder. */
export function markOverflow(_root: string, _why: Overflow): void {
  throw new Error('not built')
}

/** The quiet time kept in the project's record. */
export function persistedIdleFor(_root: string): number | undefined {
  throw new Error('not built')
}

/** Drops everything remembered of a project that is removed. */
export function forgetQuietTime(_root: string): void {
  throw new Error('not built')
}

export function resetForTests(): void {}
