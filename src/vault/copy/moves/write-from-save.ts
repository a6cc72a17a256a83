import { rmdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { dropEmptyFolders, isNameRefused } from '../../../base/files-and-folders.ts'
import { flushToDisk } from '../../../base/flush-to-disk.ts'
import { fewAtATime, inSteps } from '../../../base/pause.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { firstFew } from '../../../base/texts.ts'
import { pathKey } from '../../../install/path-key.ts'
import { heldOpenHere } from '../../engine/output/error-words.ts'
import { placeKey } from '../../history/room-on-disk.ts'
import type { DiffRow } from '../../history/version-diff.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { fileAt, isErasedAt } from '../files/file-at.ts'
import { exchangeUnedited, fileStamp, moveInto } from '../files/put-in-place.ts'
import { dropTmp, tmpIn } from '../files/scratch.ts'
import { takenPlaceWords, type UnsavedTest } from '../files/unsaved-edits.ts'
import { notPulled, type PullResult } from './pull-result.ts'

type Writing = {
  /** The places that hold a file in that save. */
  staying: ReadonlySet<string>
  unsaved: UnsavedTest
  /** All of them or none. */
  whole: boolean
}

/** Writes what differs as a save has it. What somebody has edited meanwhile stays. */
export async function writeFromSave(
  root: string,
  save: string,
  rows: DiffRow[],
  writing: Writing,
): Promise<PullResult> {
  const replaced: Replaced = []
  try {
    const written = await writeRows(root, save, rows, writing, replaced)
    if (written.ok || !writing.whole) return written
    await putBack(root, replaced)
    return notPulled(`${written.error?.split(';', 1)[0]}: the others are as before`)
  } finally {
    dropTmp(...replaced.flatMap(({ was }) => was ?? []))
  }
}

/** Deletions come first, so that a file can take the place of a folder. */
async function writeRows(
  root: string,
  save: string,
  rows: DiffRow[],
  { staying, unsaved }: Writing,
  replaced: Replaced,
): Promise<PullResult> {
  const done = new Set<DiffRow>()
  const erased = new Set<DiffRow>()
  const noRoom = new Set<DiffRow>()
  let heldOpen: string | undefined
  const remove = (path: string) => {
    const place = savedPlace(root, path)
    replace(root, replaced, null, place, () => unsaved(path))
    dropEmptyFolders(root, dirname(place))
  }
  const stays = (path: string, from: string) =>
    staying.has(pathKey(join(root, from))) || placeKey(root, path) === placeKey(root, from)
  const attempt = async (row: DiffRow, step: () => Promise<void> | void) => {
    try {
      await step()
      done.add(row)
    } catch (error) {
      if (isNameRefused(error)) return void noRoom.add(row)
      heldOpen ??= heldOpenHere(root, error)
      console.warn(`[take] ${root}: ${row.path} was not taken: ${(error as Error).message}`)
    }
  }
  for (const row of rows) if (row.change === 'D') await attempt(row, () => remove(row.path))
  const written = rows.filter(({ change }) => change !== 'D')
  await fewAtATime(written, FILES_AT_ONCE, row =>
    attempt(row, async () => {
      if (!(await writeFrom(root, row.path, save, unsaved, replaced))) erased.add(row)
      else if (row.fromPath && !stays(row.path, row.fromPath)) remove(row.fromPath)
    }),
  )
  const pathsWhere = (isMeant: (row: DiffRow) => boolean) => rows.filter(isMeant).map(({ path }) => path)
  const taken = pathsWhere(row => done.has(row) && !erased.has(row))
  // A power cut would leave them empty, and the next save would take that for what the person wrote.
  await flushToDisk(taken.map(path => join(root, path)))
  const changed = taken.length > 0
  const result = {
    changed,
    taken,
    ...(erased.size > 0 && { erased: pathsWhere(row => erased.has(row)) }),
    ...(noRoom.size > 0 && { noRoom: pathsWhere(row => noRoom.has(row)) }),
  }
  const failed = pathsWhere(row => !done.has(row) && !noRoom.has(row))
  if (failed.length === 0) return { ok: true, ...result }
  const others = changed ? `; ${taken.length} other ${taken.length === 1 ? 'file was' : 'files were'} taken` : ''
  const why = heldOpen ?? `could not take ${firstFew(failed)} from that save`
  return { ok: false, ...result, error: `${why}${others}` }
}

const FILES_AT_ONCE = 4

/** False for a file whose text was erased from the history: it is left as it is. */
async function writeFrom(
  root: string,
  path: string,
  save: string,
  unsaved: UnsavedTest,
  replaced: Replaced,
): Promise<boolean> {
  const target = savedPlace(root, path)
  const inTheWay = takenPlaceWords(root, path)
  if (inTheWay) throw new Error(inTheWay)
  const scratch = tmpIn(root, 'take')
  try {
    let read = await fileAt(root, path, save, scratch)
    if (read !== 'written' && isPublished(root)) read = await fileAt(root, path, save, scratch, { online: true })
    if (read !== 'written' && (await isErasedAt(root, path, save))) return false
    if (read !== 'written') throw new Error('its content could not be read')
    replace(root, replaced, scratch, target, () => unsaved(path))
    return true
  } finally {
    dropTmp(scratch)
  }
}

/** What lay where files were written, until all of them are: where, and how the place looked afterwards. */
type Replaced = { place: string; was: string | undefined; stamp: string }[]

/** An edit made while the file came down is not written over. */
function replace(root: string, replaced: Replaced, from: string | null, place: string, isUnsaved: () => boolean): void {
  if (from !== null) dropEmptyFolder(place)
  const seen = fileStamp(place)
  const done = isUnsaved() ? undefined : exchangeUnedited(root, from, place, seen, false)
  if (!done) throw new Error('it was changed meanwhile')
  replaced.push({ place, was: done.was, stamp: fileStamp(place) })
}

/** What somebody has written to since stays. */
function putBack(root: string, replaced: Replaced): Promise<void> {
  return inSteps(replaced.toReversed(), ({ place, was, stamp }) => {
    if (fileStamp(place) !== stamp) return
    if (was) return moveInto(was, place, false)
    rmSync(place, { force: true })
    dropEmptyFolders(root, dirname(place))
  })
}

/** A folder with nothing in it gives its place to a file. */
function dropEmptyFolder(path: string): void {
  try {
    rmdirSync(path)
  } catch {}
}
