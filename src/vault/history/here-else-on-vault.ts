import { basename } from 'node:path'
import { kelm } from '../engine/kelm.ts'
import type { KelmResult } from '../engine/kelm-result.ts'
import { detailSaid, OLDER_FORMAT_WORDS } from '../engine/older-saves.ts'
import { scrubKelm } from '../engine/output/error-words.ts'
import { lacksPiece, needsVault, whyStopped } from '../engine/output/why-stopped.ts'
import { recordAt } from '../projects/projects-file.ts'
import { vaultReachable } from '../projects/wait-for-cloud.ts'

/** Runs the engine with what this copy has, which mostly is enough, and with the vault only for what that lacks. */
export async function hereElseOnVault<R extends KelmResult>(
  root: string,
  run: (offline: boolean) => Promise<R>,
): Promise<R> {
  const here = await run(true)
  return mayDoOnVault(root, here) ? run(false) : here
}

/** Whether an offline run failed for want of what the vault may have. A copy that just came from there is no project yet. */
export function mayDoOnVault(root: string, run: KelmResult): boolean {
  if (!needsVault(run)) return false
  const record = recordAt(root)
  return !record || record.vaultAt !== undefined
}

/** Why a file can't be had as it was in a save; undefined when its run failed for another reason than that it isn't here. */
export async function notHereWords(root: string, { out }: KelmResult): Promise<string | undefined> {
  const isLacking = lacksPiece(out)
  if (!isLacking && !whyStopped(out).vaultBusy) return undefined
  const isCloudAway = recordAt(root)?.vaultAt !== undefined && !(await vaultReachable(root))
  if (!isLacking && !isCloudAway) return undefined
  const why = isCloudAway ? 'the cloud cannot be reached right now' : 'no cloud has it'
  return `that version of the file is not on this computer, and ${why}`
}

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
