import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isLeftLocked, LockNotHad, withHeldFileLock } from '../../base/file-lock.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'
import { beginWait } from './progress.ts'

/** The file whose lock says that a process sends a copy's saves. Others may save meanwhile, however long that takes. */
export const sendLockOf = (root: string) => join(root, QUARN_DIR, 'velloran-send')

/** Said of what would be undone by a push that has begun. */
export const STILL_SENDING = 'saves of this copy are still being sent: nothing was changed; try again once they are'

/** Sends a copy's saves while no other process does. No answer when another one still did after the wait. */
export async function sendingAlone<Answer extends object>(
  root: string,
  send: () => Promise<Answer>,
  waitMs: number,
): Promise<Answer | undefined> {
  const endWait = beginWait(`saves of ${basename(root)} are being sent: waiting until they are there`)
  const alone = () => {
    endWait()
    return send()
  }
  try {
    return await withHeldFileLock(sendLockOf(root), alone, waitMs)
  } catch (error) {
    if (error instanceof LockNotHad) return undefined
    throw error
  } finally {
    endWait()
  }
}

const LOOK_MS = 250

/** Waits until nothing is sent from a copy; false when something still was after the wait. */
export async function sendingEnded(root: string, waitMs: number): Promise<boolean> {
  const deadline = Date.now() + waitMs
  while (isSending(root)) {
    if (Date.now() >= deadline) return false
    await sleep(LOOK_MS)
  }
  return true
}

function isSending(root: string): boolean {
  const file = sendLockOf(root)
  return existsSync(`${file}.lock`) && !isLeftLocked(file)
}
