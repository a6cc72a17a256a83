import {
  chmodSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { sameBytes } from '../../../base/file-sha256.ts'
import { dropEmptyFolders } from '../../../base/files-and-folders.ts'
import { flushToDisk } from '../../../base/flush-to-disk.ts'
import { fewAtATime, inSteps, pause } from '../../../base/pause.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { readPosition } from '../../history/position.ts'
import { keptTo } from './file-at.ts'
import { fileStamp, modeInPlace, moveInto } from './put-in-place.ts'
import { dropTmp, tmpIn } from './scratch.ts'
import {
  forgetSetAside,
  newSetAsideRun,
  noteSetAside,
  rememberSetAside,
  restoreSetAside,
  type SetAsideRun,
} from './set-aside.ts'

/** Gives files back the text of the save that the copy stands on; what they held goes aside. */
export async function undoEdits(root: string, paths: readonly string[]): Promise<UndoneEdits> {
  const texts: string[] = []
  try {
    const files = await fewAtATime(paths, FILES_AT_ONCE, async (path): Promise<GivingWay> => {
      const scratch = tmpIn(root, 'undo')
      texts.push(scratch)
      const read = await keptTo(root, path, scratch)
      if (read === 'failed') throw new Error(`what the last save holds of ${path} could not be read`)
      return { path, text: read === 'written' ? scratch : undefined }
    })
    const { run, seen } = await putEditsAside(root, files)
    return { run, putBack: () => run && restoreSetAside(root, run, seen) }
  } finally {
    await inSteps(texts, text => dropTmp(text))
  }
}

type UndoneEdits = {
  run: SetAsideRun | undefined
  /** Puts the edits back, where nobody has written since; answers those that stay aside. */
  putBack(): SetAsideRun | undefined
}

const FILES_AT_ONCE = 4

/**
 * Moves edits aside and fills their places. A file is moved and its place filled without a wait in between, so that what
 * a program writes to it goes either aside or over the new text, where `seen` tells. Throws when one can't be
 * moved, with all of them back in place.
 */
export async function putEditsAside(root: string, files: readonly GivingWay[]): Promise<PutAside> {
  const stamps = new Map<string, string>()
  const seen = (path: string) => stamps.get(path)
  // What they replace may be a text that nobody has besides.
  await flushToDisk(files.flatMap(({ text }) => text ?? []))
  const edits = await filesThere(root, files)
  if (edits.length === 0) return { run: undefined, seen }
  const { folder } = newSetAsideRun(root)
  const run: SetAsideRun = {
    folder,
    files: edits.map(({ path }) => path),
    bytes: edits.reduce((sum, { stats }) => sum + stats.size, 0),
  }
  // On record before anything moves: should this process be killed, the person still finds the files.
  rememberSetAside(root, run)
  noteSetAside(root, run, (await readPosition(root))?.revision)
  const moved: string[] = []
  try {
    for (const { path, text, place, stats } of edits) {
      await pause()
      mkdirSync(dirname(join(folder, path)), { recursive: true })
      if (text === undefined || !isLinked(place, join(folder, path))) renameSync(place, join(folder, path))
      moved.push(path)
      // A file may come to stand where a folder was.
      if (text === undefined) dropEmptyFolders(root, dirname(place))
      else {
        chmodSync(text, modeInPlace(text, stats.mode))
        moveInto(text, place, false)
      }
      stamps.set(path, fileStamp(place))
    }
  } catch (error) {
    restoreSetAside(root, { ...run, files: moved }, path => seen(path) ?? fileStamp(join(root, path)))
    throw error
  }
  return { run, seen }
}

type There = GivingWay & { place: string; stats: Stats }

async function filesThere(root: string, files: readonly GivingWay[]): Promise<There[]> {
  const found: There[] = []
  for (const { path, text } of files) {
    await pause()
    const place = savedPlace(root, path)
    const stats = existsSync(place) ? lstatSync(place, { throwIfNoEntry: false }) : undefined
    if (!stats?.isFile()) continue
    // Windows refuses this where a program holds the file, and would then let no second name of it go either.
    if (process.platform === 'win32') renameSync(place, place)
    found.push({ path, text, place, stats })
  }
  return found
}

/** A file that gives way to `text`, a scratch file, or to nothing. */
type GivingWay = { path: string; text?: string | undefined }

type PutAside = {
  run: SetAsideRun | undefined
  /** How a file's place looked once it was filled. */
  seen(path: string): string | undefined
}

/** Where the disk knows second names, the place is never without a file, which a program would make anew. */
function isLinked(place: string, aside: string): boolean {
  try {
    linkSync(place, aside)
    return true
  } catch {
    return false
  }
}

/** After the operation: drops what lies in the folder just as well, and answers what is left aside. */
export async function keepEditsAside(root: string, run: SetAsideRun | undefined): Promise<SetAsideRun | undefined> {
  if (!run) return undefined
  const placeOf = (path: string) => join(run.folder, path)
  const files: string[] = []
  for (const path of run.files) {
    await pause()
    if (!sameBytes(join(root, path), placeOf(path))) files.push(path)
  }
  if (files.length === run.files.length) return run
  if (files.length === 0) {
    forgetSetAside(run)
    return undefined
  }
  const staying = new Set(files)
  for (const path of run.files) if (!staying.has(path)) rmSync(placeOf(path), { force: true })
  const kept = { ...run, files, bytes: files.reduce((sum, path) => sum + statSync(placeOf(path)).size, 0) }
  rememberSetAside(root, kept)
  return kept
}
