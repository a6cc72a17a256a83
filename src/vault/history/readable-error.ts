/*
 * Turns raw engine output into one sentence for a person, testing for two known causes first and
 * otherwise passing on the engine's own words.
 */
import { detailSaid, OLDER_FORMAT_WORDS } from '../engine/older-saves.ts'
import { scrubKelm } from '../engine/output/error-words.ts'
import { lacksPiece } from '../engine/output/why-stopped.ts'
import { vaultReachable } from '../projects/wait-for-cloud.ts'

/** One sentence for the person, from the engine's output. */
export async function readableStoreError(runFolder: string, out: string): Promise<string> {
  if (detailSaid(out) !== out) return OLDER_FORMAT_WORDS
  if (lacksPiece(out))
    return (await vaultReachable(runFolder))
      ? 'part of this version is not on this machine, and the vault could not supply it, so this one cannot be compared here. Every other version is unaffected.'
      : 'part of this version is not on this machine, and the vault is not reachable to fetch it. Nothing is damaged; try again when you are back online.'
  // When scrubbing leaves an empty text, the raw output is used instead, and either is cut to 200
  // characters.
  return (scrubKelm(out) || out).slice(0, 200)
}
