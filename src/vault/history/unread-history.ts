import { basename } from 'node:path'
import { kelm } from '../engine/kelm.ts'
import { detailSaid, OLDER_FORMAT_WORDS } from '../engine/older-saves.ts'
import { scrubKelm } from '../engine/output/error-words.ts'
import { lacksPiece } from '../engine/output/why-stopped.ts'
import { vaultReachable } from '../projects/wait-for-cloud.ts'

/** Why a copy's history can't be read at all, for those who found nothing in it; null when it can. */
export async function unreadHistory(root: string): Promise<string | null> {
  const run = await kelm(root, ['status'], { offline: true })
  if (run.ok) return null
  return `the history of ${basename(root)} could not be read: ${await readableStoreError(root, run.out)}`
}

/** One sentence for the person, from the engine's output. */
export async function readableStoreError(runFolder: string, out: string): Promise<string> {
  if (detailSaid(out) !== out) return OLDER_FORMAT_WORDS
  if (lacksPiece(out))
    return (await vaultReachable(runFolder))
      ? 'part of this version is not on this machine, and the vault could not supply it, so this one cannot be compared here. Every other version is unaffected.'
      : 'part of this version is not on this machine, and the vault is not reachable to fetch it. Nothing is damaged; try again when you are back online.'
  return (scrubKelm(out) || out).slice(0, 200)
}
