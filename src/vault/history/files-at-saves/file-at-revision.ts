import { randomBytes } from 'node:crypto'
import { chmodSync, mkdirSync, rmSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { renameOver } from '../../../base/replace-file.ts'
import { messageOf } from '../../../base/texts.ts'
import { scrubKelm } from '../../engine/output/error-words.ts'
import { writeSavedFile } from '../../engine/write-saved-file.ts'
import { fileInFolder, NOT_IN_PROJECT, rootFor } from '../file-in-copy.ts'
import { hereElseOnVault, notHereWords } from '../here-else-on-vault.ts'
import { getHistoryWindowQuiet } from '../history.ts'
import { BAD_SAVE_ID, isSaveIdText } from '../save-named.ts'
import type { SaveRow } from '../save-row.ts'
import {
  isShadowed,
  isShadowWhole,
  noteShadowed,
  noteSum,
  pruneShadow,
  shadowBudget,
  shadowFolder,
  shadowPlace,
  shadowRoot,
  shadowUse,
  touchShadow,
  warmingDepth,
} from './old-files-cache.ts'

export const ERASED = 'its text was erased from the history'

type FileAtRevision = { ok: true; path: string } | { ok: false; error: string }

/** A file as a save holds it, written into this machine's cache of old files. */
export async function fileAtRevisionQuiet(
  root: string,
  file: string,
  save: string,
  runFolder?: string,
): Promise<FileAtRevision> {
  if (!isSaveIdText(save)) return { ok: false, error: BAD_SAVE_ID }
  const place = runFolder?.trim() ? fileInFolder(runFolder, file) : rootFor(root, file, false)
  if (!place) return { ok: false, error: NOT_IN_PROJECT }
  const folder = shadowFolder(place.root, save)
  const path = shadowPlace(folder, place.rel)
  const isNew = !(await isShadowWhole(folder, place.rel))
  if (isNew) {
    const failure = await writeShadow(place.root, place.rel, save, path, basename(folder))
    if (failure !== undefined) return { ok: false, error: failure }
    await noteSum(folder, place.rel)
  }
  touchShadow(folder)
  if (isNew) {
    noteShadowed(statSync(path).size)
    if (shadowUse() > shadowBudget()) pruneShadow(folder, shadowBudget())
  }
  return { ok: true, path }
}

/**
 * Has the engine write the file and puts it in its place whole. Answers why that failed, if it did. It never lies in the
 * system's temporary folder, where other people of this computer could read it.
 */
async function writeShadow(
  root: string,
  rel: string,
  save: string,
  target: string,
  name: string,
): Promise<string | undefined> {
  const temporary = join(shadowRoot(), `${name}-${randomBytes(6).toString('hex')}.tmp`)
  try {
    const run = await hereElseOnVault(root, offline => writeSavedFile(root, rel, save, temporary, { offline }))
    const { file, out } = run
    if (file === 'written') {
      mkdirSync(dirname(target), { recursive: true })
      // Whoever opens it and writes on is told by their program: the history does not change, and the cache goes again.
      chmodSync(temporary, statSync(temporary).mode & ~0o222)
      renameOver(temporary, target)
      return undefined
    }
    if (file === 'absent') return 'not in that version'
    if (file === 'erased') return ERASED
    const notHere = await notHereWords(root, run)
    return notHere ?? (scrubKelm(out.trim().split('\n').at(-1) ?? '') || 'that version of the file could not be read')
  } catch (error) {
    return messageOf(error)
  } finally {
    rmSync(temporary, { force: true })
  }
}

const WORKERS = 5
const MOST_SAVES = 500

type Warmed =
  | { ok: true; warmed: number; skipped: number; stopped?: 'cancelled' | 'budget' }
  | { ok: false; error: string; warmed: 0; skipped: 0 }

/** Writes one file ahead as the newest saves hold it, so that looking back at it needs no engine run. */
export async function warmHistory(
  root: string,
  options: { depth?: number; relPath?: string; signal?: { cancelled?: boolean } } = {},
): Promise<Warmed> {
  const depth = Math.max(1, Math.min(MOST_SAVES, Math.trunc(options.depth ?? warmingDepth()) || 1))
  const path = options.relPath ?? 'README.md'
  let rows: SaveRow[]
  try {
    rows = (await getHistoryWindowQuiet(root, 'all', depth)).rows.slice(0, depth)
  } catch (error) {
    return { ok: false, error: messageOf(error), warmed: 0, skipped: 0 }
  }
  const answer: Extract<Warmed, { ok: true }> = { ok: true, warmed: 0, skipped: 0 }
  const work = async (): Promise<void> => {
    while (!answer.stopped) {
      if (options.signal?.cancelled) {
        answer.stopped = 'cancelled'
        return
      }
      const row = rows.shift()
      if (!row) return
      if (isShadowed(root, path, row.signature)) answer.skipped++
      else if (shadowUse() >= shadowBudget()) answer.stopped = 'budget'
      else if ((await fileAtRevisionQuiet(root, path, row.signature)).ok) answer.warmed++
      else answer.skipped++
    }
  }
  await Promise.all(Array.from({ length: WORKERS }, work))
  return answer
}
