import { existsSync, mkdirSync, readdirSync, rmdirSync, statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { sameBytes } from '../../base/file-sha256.ts'
import { readFields, writeJsonAtomic } from '../../base/json-file.ts'
import { moveFolder, renameOver } from '../../base/replace-file.ts'
import { savedPlace } from '../../base/stored-path.ts'
import { numberedSibling } from '../copy/clashes/beside/copies-beside.ts'
import { dropTmp, exchange, leftBehind, tmpIn } from '../copy/files/scratch.ts'
import { kelm } from '../engine/kelm.ts'
import { stageRun } from '../engine/stage.ts'
import { DOT } from '../engine/vault-paths.ts'
import { addProjectLink } from '../projects/links.ts'
import { holdingCopy, STILL_WORKING } from '../turns/holding-copy.ts'

/** The files of the folder that the subproject holds, and where it lies. */
type Taken = { folder: string; files: readonly string[] }

/** `where` tells what became of the folder that was there. */
type Placed = { ok: true } | { ok: false; error: string; where: string }

const BACK = "this project's folder is back where it was"
/** A note under this tag tells of a folder set aside, for as long as no link is in its place. */
const TAG = 'unplaced'

/** Puts a link to a subproject where the folder lies whose files it took along. The project is held meanwhile. */
export async function placeSubproject(project: string, at: string, id: string, taken: Taken): Promise<Placed> {
  const placed = await holdingCopy(project, () => placeHeld(project, at, id, taken))
  return placed ?? { ok: false, error: STILL_WORKING, where: BACK }
}

async function placeHeld(project: string, at: string, id: string, taken: Taken): Promise<Placed> {
  const place = join(project, at)
  const kept = join(DOT, 'velloran-subproject-aside', String(Date.now()), basename(at))
  const aside = join(project, kept)
  const note = tmpIn(project, TAG)
  const existed = existsSync(place)
  // Also when the process is stopped meanwhile: nobody would look for the folder there.
  const isBack = () => !existsSync(aside) || movedBack(aside, place)
  process.once('exit', isBack)
  let staged = false
  try {
    if (existed) {
      mkdirSync(dirname(aside), { recursive: true })
      writeJsonAtomic(note, { at, kept })
      moveFolder(place, aside)
    }
    const stage = stageRun(await kelm(project, ['stage', at, '--scan'], { offline: true }))
    staged = stage.ok
    if (!stage.ok && !stage.nothingThere) {
      throw new Error(`the move could not be staged: ${stage.out.trim().slice(-200) || 'kelm refused'}`)
    }
    const linked = await addProjectLink(project, at, id)
    if (!linked.ok) throw new Error(linked.error || 'kelm refused to place it')
    if (existed) await returnOthers(project, aside, place, taken).catch(() => {})
    return { ok: true }
  } catch (error) {
    const where = isBack() ? BACK : `this project's folder is kept at ${aside}`
    if (where === BACK && staged) await kelm(project, ['stage', at, '--scan'], { offline: true })
    return { ok: false, error: (error as Error).message, where }
  } finally {
    process.off('exit', isBack)
    dropTmp(note)
  }
}

/**
 * Puts back a folder whose link was being made by a process that was killed: the next save would delete it. The notes came
 * with the project's folder, which may be somebody else's work: nothing is moved to or from a place outside it.
 */
export function putBackUnplaced(project: string): void {
  for (const note of leftBehind(project, TAG)) {
    const { at, kept } = readFields(note) as { at: string; kept: string }
    try {
      const aside = savedPlace(project, kept)
      if (existsSync(aside) && !movedBack(aside, savedPlace(project, at))) continue
    } catch {
      // It names no places in the project.
    }
    dropTmp(note)
  }
}

function movedBack(aside: string, place: string): boolean {
  try {
    if (existsSync(place)) rmdirSync(place)
    moveFolder(aside, place)
    return true
  } catch {
    return false
  }
}

/**
 * Puts back what the subproject did not take along: never-shared files, and those that were written since it was
 * copied. What cannot be put back stays aside.
 */
async function returnOthers(project: string, aside: string, place: string, { folder, files }: Taken): Promise<void> {
  const taken = new Set(files)
  const onTheWay = new Set(files.flatMap(path => [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index))))
  let stayed = false
  const putBack = (path: string): void => {
    if (onTheWay.has(path)) {
      for (const name of readdirSync(join(aside, path))) putBack(`${path}/${name}`)
      return
    }
    if (taken.has(path) && isSame(join(aside, path), join(folder, path))) return
    try {
      const was = exchange(project, join(aside, path), join(place, path), false)
      // Whoever writes on meanwhile does so in the file that the subproject has brought.
      const isWritten = was && taken.has(path) && !sameBytes(was, join(folder, path))
      if (isWritten) renameOver(was, join(place, numberedSibling(place, path, new Set())))
      else if (was) dropTmp(was)
    } catch {
      stayed = true
    }
  }
  for (const name of readdirSync(aside)) putBack(name)
  if (!stayed) await rm(dirname(aside), { recursive: true, force: true })
}

/** The copy was made with the times of its original. */
function isSame(original: string, copy: string): boolean {
  const [one, other] = [original, copy].map(file => statSync(file, { throwIfNoEntry: false }))
  return !!one && !!other && one.size === other.size && Math.abs(one.mtimeMs - other.mtimeMs) < 2
}
