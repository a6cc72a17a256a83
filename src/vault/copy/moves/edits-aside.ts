import { chmodSync, existsSync, lstatSync, mkdirSync, renameSync, rmSync, type Stats, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { dropEmptyFolders } from '../../../base/drop-empty-folders.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { forgetPartial } from '../../downloads/partial-downloads.ts'
import { sameBytes } from '../record/file-sha256.ts'
import { moveInto } from '../record/scratch.ts'
import { newRun, rememberSetAside, restoreSetAside, type SetAsideRun } from '../view/set-aside.ts'

/** A file that gives way to `text`, a scratch file, or to nothing. */
export type GivingWay = { path: string; text?: string | undefined }

/**
 * Moves edits aside and fills their places. Nothing waits in between, so that no program writes to a file after it was
 * looked at and before it is replaced: an engine that resets files writes over whatever they hold by then. Throws when
 * one can't be moved, with all of them back in place.
 */
export function putEditsAside(root: string, files: readonly GivingWay[]): SetAsideRun | undefined {
  const edits = files.flatMap(({ path, text }): (GivingWay & { place: string; stats: Stats })[] => {
    const place = savedPlace(root, path)
    const stats = existsSync(place) ? lstatSync(place, { throwIfNoEntry: false }) : undefined
    return stats?.isFile() ? [{ path, text, place, stats }] : []
  })
  if (edits.length === 0) return undefined
  const { folder } = newRun(root)
  const run: SetAsideRun = {
    folder,
    files: edits.map(({ path }) => path),
    bytes: edits.reduce((sum, { stats }) => sum + stats.size, 0),
  }
  // On record before anything moves: should this process be killed, the person still finds the files.
  rememberSetAside(root, run)
  const moved: string[] = []
  try {
    for (const { path, text, place, stats } of edits) {
      mkdirSync(dirname(join(folder, path)), { recursive: true })
      renameSync(place, join(folder, path))
      moved.push(path)
      // A file may come to stand where a folder was.
      if (text === undefined) dropEmptyFolders(root, dirname(place))
      else {
        chmodSync(text, runnableAs(text, stats.mode))
        moveInto(text, place)
      }
    }
  } catch (error) {
    restoreSetAside(root, { ...run, files: moved }, new Set())
    throw error
  }
  return run
}

/** A file's own mode, but runnable only if the text that takes its place was saved so. */
function runnableAs(text: string, mode: number): number {
  return statSync(text).mode & 0o100 ? mode | ((mode & 0o444) >> 2) : mode & ~0o111
}

/** After the operation: drops what lies in the folder just as well, and answers what is left aside. */
export function keepEditsAside(root: string, run: SetAsideRun | undefined): SetAsideRun | undefined {
  if (!run) return undefined
  const placeOf = (path: string) => join(run.folder, path)
  const files = run.files.filter(path => !sameBytes(join(root, path), placeOf(path)))
  if (files.length === run.files.length) return run
  if (files.length === 0) {
    rmSync(run.folder, { recursive: true, force: true })
    forgetPartial(run.folder)
    return undefined
  }
  for (const path of run.files) if (!files.includes(path)) rmSync(placeOf(path), { force: true })
  const kept = { ...run, files, bytes: files.reduce((sum, path) => sum + statSync(placeOf(path)).size, 0) }
  rememberSetAside(root, kept)
  return kept
}
