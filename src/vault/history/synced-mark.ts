import { join, resolve } from 'node:path'
import { readableText } from '../../base/readable-text.ts'
import { replaceFile } from '../../base/replace-file.ts'
import type { EngineRun } from '../engine/engine-run.ts'
import { positionRecord } from './position.ts'

const MARK = '.quarn/velloran-synced'

/** Copies that had nothing of their own when the sync began that now runs: it only follows the vault. */
const following = new Set<string>()

/** The newest save of the copy's branch here, or null. */
export async function localRevision(root: string): Promise<string | null> {
  return (await positionRecord(root, { timeoutMs: 8000 })).newestHere ?? null
}

/** The newest save of the branch after the last sync that only followed the vault, or null. */
export function syncedAt(root: string): string | null {
  return readableText(join(root, MARK))?.trim() || null
}

export function markFollowing(root: string): void {
  following.add(resolve(root))
}

/** After a merging run that succeeded: a sync that only followed the vault leaves its mark. */
export async function markSynced({ root, verb }: EngineRun): Promise<void> {
  if (!following.delete(resolve(root)) || verb !== 'sync') return
  const save = await localRevision(root)
  try {
    if (save) replaceFile(join(root, MARK), `${save}\n`)
  } catch {}
}

export function forgetFollowing({ root }: EngineRun): void {
  following.delete(resolve(root))
}
