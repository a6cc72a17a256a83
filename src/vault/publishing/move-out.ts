import { rename } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { copyForGood, deleteCopied } from '../folders/copy-whole.ts'

const TRIES = 20
const WAIT_MS = 150
const BUSY = new Set(['EPERM', 'EACCES', 'EBUSY'])

/** Moves a file or folder; what somebody holds open for long, or what goes to another disk, is copied over. */
export async function moveOut(from: string, to: string): Promise<void> {
  for (let attempt = 1; attempt <= TRIES; attempt++) {
    if (attempt > 1) await wait(WAIT_MS)
    try {
      return await rename(from, to)
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      if (code === 'EXDEV') break
      if (!BUSY.has(code)) throw error
    }
  }
  await deleteCopied(from, to, await copyForGood(from, to))
}
