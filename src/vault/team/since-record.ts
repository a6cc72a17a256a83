import { join } from 'node:path'
import { readJsonOr, writeJsonAtomic } from '../../base/json-file.ts'
import { DOT } from '../engine/vault-paths.ts'
import { readCopy } from '../tags/tag-copy.ts'
import { threadsBatch } from './board-batch.ts'

export const SINCE_SIDECAR = 'velloran-since'

/** How far this copy knew the tags and the board when it last met the vault. */
type SinceRecord = { tags: number; threads: number }

export function readSinceSidecar(root: string): SinceRecord | null {
  const kept = readJsonOr<Partial<SinceRecord & { v: 1 }> | null>(join(root, DOT, SINCE_SIDECAR), null)
  if (kept?.v !== 1 || !Number.isInteger(kept.tags)) return null
  return { tags: kept.tags!, threads: Number.isInteger(kept.threads) ? kept.threads! : 0 }
}

/** Notes that the copy met the vault: the news of this copy start here from now on. */
export async function recordSinceAnchor(
  root: string,
  repository: string,
  batch: Promise<number> = threadsBatch(repository).catch(() => 0),
): Promise<void> {
  const tags = readCopy(root)?.version ?? 0
  // A board that could not be read is not told from its beginning because of that.
  const threads = (await batch) || (readSinceSidecar(root)?.threads ?? 0)
  writeJsonAtomic(join(root, DOT, SINCE_SIDECAR), { v: 1, tags, threads, at: Date.now() })
}
