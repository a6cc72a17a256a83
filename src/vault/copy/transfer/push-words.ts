import { vaultReachable } from '../../projects/reachability.ts'
import { pushRefusal } from './push-failure.ts'
import type { PushResult } from './push-with-merge.ts'
import { pushFailedAtWall } from './wall-refusal.ts'

const RETRY_MS = 15_000
const RETRY_MOST_MS = 600_000

/** The status words of a save made here whose push did not go through. */
export async function pushFailDetail(root: string, push: PushResult): Promise<string> {
  const said = push.out.replace(/\s+/g, ' ').trim()
  if (!(await vaultReachable(root))) return 'saved here, uploads when the vault is reachable'
  if (said === '') return 'saved here, the upload did not go through'
  const refusal = push.parentStays ?? (await pushRefusal(root, push))?.error
  if (refusal) return refusedWords(refusal)
  if (push.vaultBusy) return 'saved here; the vault could not take it just now, and it goes up on the next try'
  const wall = await pushFailedAtWall(root, push)
  if (wall) return refusedWords(wall)
  if (push.connectionLost) return 'saved here, uploads when the vault is reachable'
  return refusedWords(said.replace(/\[Error\] /gi, '').slice(0, 200))
}

function refusedWords(why: string): string {
  return `saved here, but the upload was refused: ${why}`
}

/** How long to wait before the next push is tried, or null when trying again is no use. */
export function pushRetryAfter(tries: number, conflicted: boolean, refused: boolean): number | null {
  if (conflicted || refused) return null
  return Math.min(RETRY_MS * 2 ** (Math.max(1, tries) - 1), RETRY_MOST_MS)
}
