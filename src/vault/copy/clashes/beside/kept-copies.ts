import { existsSync, renameSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { dropEmptyFolders } from '../../../../base/drop-empty-folders.ts'
import { fileSha256 } from '../../../../base/file-sha256.ts'
import { insideCopy, savedPlace } from '../../../../base/stored-path.ts'
import { keptPath } from './names-beside.ts'
import { readSwaps, type SwapsRecord, writeSwaps } from './swaps-record.ts'

/**
 * A copy beside a file whose clash is over: deleted when it still has the digest it was written with, else kept as a
 * file of the person's own. Answers where it lies now, if anywhere. The caller writes `swaps`.
 */
export function dropBesideCopy(
  root: string,
  copy: string,
  digest: string | undefined,
  of: string,
  swaps: SwapsRecord,
): string | null {
  const file = placeInside(root, copy)
  if (!file || !existsSync(file)) return null
  if (digest === undefined || fileSha256(file) !== digest) return keepOrLeave(root, copy, of, swaps)
  rmSync(file, { force: true })
  dropEmptyFolders(root, dirname(file))
  return null
}

/** Keeps an edited file as the person's own, or leaves it where it is. */
export function keepOrLeave(root: string, edited: string, of: string, swaps: SwapsRecord): string {
  try {
    return keepAsOwn(root, edited, of, swaps, `${of} was settled`)
  } catch (error) {
    console.warn(`[superposition] ${root}: ${(error as Error).message}; left as it is`)
    return edited
  }
}

/**
 * Gives a file with edits made here a name of the person's own, held out of saves until they save it by name. Throws
 * when it can't, so that nothing is written over it.
 */
export function keepAsOwn(root: string, edited: string, of: string, swaps: SwapsRecord, because: string): string {
  const path = keptPath(root, of)
  try {
    renameSync(savedPlace(root, edited), savedPlace(root, path))
  } catch (error) {
    throw new Error(`${edited} holds edits made here and could not be kept as ${path} (${(error as Error).message})`)
  }
  swaps.kept = [...(swaps.kept ?? []), { path, from: edited, of, at: Date.now() }]
  console.warn(
    `[superposition] ${root}: ${edited} was edited here; ${because}, so it is kept as ${path}, a file of your own`,
  )
  return path
}

/** Kept copies that a save named are ordinary files from then on. */
export function releaseKept(root: string, paths: readonly string[]): void {
  const named = new Set(paths.map(path => path.replaceAll('\\', '/').toLowerCase()))
  const swaps = readSwaps(root)
  const kept = swaps.kept?.filter(copy => !named.has(copy.path.toLowerCase())) ?? []
  if (kept.length < (swaps.kept?.length ?? 0)) writeSwaps(root, { ...swaps, kept })
}

function placeInside(root: string, copy: string): string | null {
  try {
    return insideCopy(root, copy, 'a copy beside it')
  } catch {
    return null
  }
}
