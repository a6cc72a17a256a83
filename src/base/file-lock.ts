/** What a lock file holds. */
export type LockHolder = { pid: number; at: number; token: string }

/** A lock that was not had within its wait. */
export class LockNotHad extends Error {
  constructor(file: string, holder: Partial<LockHolder> | undefined) {
    super(`${file}'s lock was held by process ${holder?.pid ?? 'unknown'}`)
    this.name = 'LockNotHad'
  }
}

/** Runs a short synchronous step while `<file>.lock` is held. The file's folder must exist. */
export function withFileLock(_file: string, _step: () => void): void {
  throw new Error('not built')
}

/** Runs a long step while `<file>.lock` is held, keeping the lock fresh. Throws `LockNotHad` after `waitMs`. */
export async function withHeldFileLock<T>(_file: string, _step: () => Promise<T>, _waitMs: number): Promise<T> {
  throw new Error('not built')
}
