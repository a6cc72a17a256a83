import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fileSize } from '../../../base/files-and-folders.ts'
import { branchMemo } from '../../engine/copy-memos.ts'
import { obliterateOne } from '../../engine/obliterate-one.ts'
import { unstageAll } from '../../engine/stage.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { fileHistoryPageQuiet } from '../../history/files-at-saves/file-history.ts'
import { forgetShadows } from '../../history/files-at-saves/old-files-cache.ts'
import { dropOpened } from '../../history/files-at-saves/opened-old-files.ts'
import { refreshVersionCount } from '../../history/position.ts'
import { projectsNow } from '../../projects/projects-file.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { fileAt } from '../files/file-at.ts'
import { withScratch } from '../files/scratch.ts'
import { commitVersion } from '../saves/commit/commit.ts'
import type { ObliterateReport, ObliterateTold } from './obliterate-report.ts'

/** Removes the content from this copy's store, and saves that the files are gone. */
export async function obliterateHere(
  root: string,
  paths: string[],
  report: ObliterateReport | undefined,
): Promise<Obliterated> {
  const done: Done = { paths, cloud: report, local: 0 }
  const notHere = (error: string) => ({
    ok: false,
    error: `${report ? 'gone from the cloud, but ' : ''}${error}`,
    ...done,
  })
  const erased = await holdingCopy(root, async (): Promise<Obliterated> => {
    const onDisk = paths.filter(path => existsSync(join(root, path)))
    for (const path of paths) {
      const run = await obliterateOne(root, '--path', join(root, path))
      if (run.done) done.local!++
      // A file gone from the folder may be one that this copy never had, when the cloud knew it.
      else if (!report || onDisk.includes(path))
        return notHere(`this copy could not obliterate ${path}: ${oneLine(run.said)}`)
    }
    for (const { hash, context } of report?.found ?? [])
      if ((await obliterateOne(root, '--address', `${hash}-${context}`)).done) done.local!++
    // The vault's report tells the same of a published project.
    const stayedPieces = report ? 0 : await stillSaved(root, paths)
    branchMemo.delete(root)
    await forgetShadowsOf(root)
    const saved = await saveDeletion(root, paths)
    if (!saved.ok) return { ok: false, error: saved.error, ...done }
    await refreshVersionCount(root)
    return {
      ok: true,
      ...done,
      saved: saved.made,
      ...(saved.made && onDisk.length === 0 ? { earlier: true } : {}),
      ...(stayedPieces > 0 ? { stayedPieces } : {}),
    }
  })
  return erased ?? notHere('this copy is still working: obliterate again to finish it here')
}

/** What was done so far, also when a later step was refused. */
type Done = {
  paths?: string[]
  cloud?: ObliterateReport
  /** Pieces removed from the store of this copy. */
  local?: number
  saved?: boolean
  /** The files were gone from the folder already; only their deletion was saved. */
  earlier?: true
  pushed?: boolean
}

/** How many of these files some save still gives with a text that they had. */
async function stillSaved(root: string, paths: string[]): Promise<number> {
  const isGiven = async (path: string, scratch: string) => {
    const { entries } = await fileHistoryPageQuiet(root, path, { limit: VERSIONS_MOST, gone: true, local: true })
    let place = path
    for (const { signature, fromPath } of entries) {
      if ((await fileAt(root, place, signature, scratch)) === 'written' && fileSize(scratch) > 0) return true
      place = fromPath ?? place
    }
    return false
  }
  return withScratch(root, 'erased', async scratch => {
    let count = 0
    for (const path of paths) if (await isGiven(path, scratch)) count++
    return count
  })
}

const VERSIONS_MOST = 5000

/** Old files that were shown lie on this computer, by copy: the project may have several here. */
async function forgetShadowsOf(root: string): Promise<void> {
  const repository = repoIdAt(root)
  const copies = projectsNow().projects.filter(({ path }) => repository !== null && repoIdAt(path) === repository)
  for (const copy of new Set([root, ...copies.map(({ path }) => path)])) {
    await dropOpened(copy)
    try {
      forgetShadows(copy)
    } catch (error) {
      // Another program holds one open.
      console.warn(`[obliterate] ${copy}: an old file kept to be shown again stays: ${(error as Error).message}`)
    }
  }
}

async function saveDeletion(
  root: string,
  paths: string[],
): Promise<{ ok: true; made: boolean } | { ok: false; error: string }> {
  await unstageAll(root)
  const save = await commitVersion(root, `obliterate ${paths.join(', ')}`, {
    offline: true,
    paths,
  })
  if (save.ok || save.noSave === 'nothing new') return { ok: true, made: save.ok }
  return { ok: false, error: `obliterated, but the save of the delete failed: ${oneLine(save.out)}` }
}

function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim().slice(0, 300)
}

export type Obliterated = { ok: boolean; error?: string; code?: string } & Done & ObliterateTold
