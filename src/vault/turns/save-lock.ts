import { rmSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { LockNotHad, withHeldFileLock } from '../../base/file-lock.ts'
import { positionMemo } from '../engine/copy-memos.ts'
import { beginWait } from './waits.ts'

const SAVE_LOCK_WAIT_MS = 600_000
const LOCKED_FILE = 'velloran-save'

/** Another process kept the save lock for too long. */
export const CYCLE_LOCKED = 'locked'

/** The folders whose save lock this process holds at the moment. */
const saveLockHeld = new Set<string>()

/**
 * Runs a step while no other process saves the folder. A step inside such a step runs at once: this process doesn't
 * wait for itself.
 */
export async function underSaveLock<T>(
  folder: string,
  step: () => Promise<T>,
  waitMs = SAVE_LOCK_WAIT_MS,
): Promise<T | typeof CYCLE_LOCKED> {
  const root = resolve(folder)
  if (saveLockHeld.has(root)) return step()
  const endWait = beginWait(`another program works on ${basename(root)}: waiting until it is done`)
  const holding = async () => {
    endWait()
    saveLockHeld.add(root)
    // Whoever had the lock before may have moved the copy.
    positionMemo.delete(root)
    try {
      return await step()
    } finally {
      saveLockHeld.delete(root)
    }
  }
  try {
    return await withHeldFileLock(join(root, '.quarn', LOCKED_FILE), holding, waitMs)
  } catch (error) {
    if (error instanceof LockNotHad) return CYCLE_LOCKED
    throw error
  } finally {
    endWait()
  }
}

/** Gives back the lock that went along with a history as that was moved away: where it comes back, everybody would wait. */
export function dropMovedSaveLock(history: string): void {
  rmSync(join(history, `${LOCKED_FILE}.lock`), { force: true })
}
