import { renameSync, rmSync } from 'node:fs'
import { sleepSync } from '../base/sleep-sync.ts'

const RENAME_TRIES_MS = 2000
const FIRST_WAIT_MS = 10
const LONGEST_WAIT_MS = 200

/** Renames over a file that another program may hold open for a moment. When that lasts, the new file goes again. */
export function renameOver(from: string, to: string, rename = renameSync, sleep = sleepSync): void {
  const deadline = Date.now() + RENAME_TRIES_MS
  for (let wait = FIRST_WAIT_MS; ; wait = Math.min(2 * wait, LONGEST_WAIT_MS)) {
    try {
      rename(from, to)
      return
    } catch (error) {
      const busy = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
      if (!busy || Date.now() >= deadline) {
        rmSync(from, { force: true })
        throw error
      }
      sleep(wait)
    }
  }
}
