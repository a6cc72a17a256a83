import { basename } from 'node:path'
import { kelm } from '../engine/kelm.ts'
import { readableStoreError } from './readable-error.ts'

/** Why a copy's history can't be read at all, for those who found nothing in it; null when it can. */
export async function unreadHistory(root: string): Promise<string | null> {
  const run = await kelm(root, ['status'], { offline: true })
  if (run.ok) return null
  return `the history of ${basename(root)} could not be read: ${await readableStoreError(root, run.out)}`
}
