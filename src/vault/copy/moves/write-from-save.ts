import { dirname, join } from 'node:path'
import { dropEmptyFolders, isNameRefused } from '../../../base/files-and-folders.ts'
import { flushToDisk } from '../../../base/flush-to-disk.ts'
import { fewAtATime } from '../../../base/pause.ts'
import { Refusal } from '../../../base/refused.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { firstFew } from '../../../base/texts.ts'
import { pathKey } from '../../../install/path-key.ts'
import { heldOpenHere } from '../../engine/output/error-words.ts'
import { placeKey } from '../../history/room-on-disk.ts'
import type { DiffRow } from '../../history/version-diff.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { fileAt, isErasedAt } from '../files/file-at.ts'
import { allOrNone, fileStamp, type Replace } from '../files/put-in-place.ts'
import { withScratch } from '../files/scratch.ts'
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
  try {
    return await allOrNone(root, async replace => {
      const written = await writeRows(root, save, rows, writing, replace)
      if (written.ok || !writing.whole) return written
      throw new Refusal(`${written.error?.split(';', 1)[0]}: the others are as before`)
    })
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
    return notPulled(error.message)
  }
}

/** Deletions come first, so that a file can take the place of a folder. */
async function writeRows(
  root: string,
  save: string,
  rows: DiffRow[],
  { staying, unsaved }: Writing,
  replace: Replace,
): Promise<PullResult> {
  const ended = new Map<DiffRow, 'taken' | 'erased' | 'no room'>()
  let heldOpen: string | undefined
  const remove = (path: string) => {
    const place = savedPlace(root, path)
    replaceSaved(replace, null, place, () => unsaved(path))
    dropEmptyFolders(root, dirname(place))
  }
  const stays = (path: string, from: string) =>
    staying.has(pathKey(join(root, from))) || placeKey(root, path) === placeKey(root, from)
  const attempt = async (row: DiffRow, step: () => Promise<'taken' | 'erased'>) => {
    try {
      ended.set(row, await step())
    } catch (error) {
      if (isNameRefused(error)) return void ended.set(row, 'no room')
      const heldHere = heldOpenHere(root, error)
      heldOpen ??= heldHere
      // The answer says of such a file what a person can do.
      const note = heldHere ? console.info : console.warn
      note(`[take] ${root}: ${row.path} was not taken: ${(error as Error).message}`)
    }
  }
  for (const row of rows.filter(({ change }) => change === 'D'))
    await attempt(row, async () => {
      remove(row.path)
      return 'taken'
    })
  const written = rows.filter(({ change }) => change !== 'D')
  await fewAtATime(written, FILES_AT_ONCE, row =>
    attempt(row, async () => {
      if (!(await writeFrom(root, row.path, save, unsaved, replace))) return 'erased'
      if (row.fromPath && !stays(row.path, row.fromPath)) remove(row.fromPath)
      return 'taken'
    }),
  )
  const pathsThat = (end?: 'taken' | 'erased' | 'no room') =>
    rows.flatMap(row => (ended.get(row) === end ? [row.path] : []))
  const [taken, erased, noRoom, failed] = [pathsThat('taken'), pathsThat('erased'), pathsThat('no room'), pathsThat()]
  // A power cut would leave them empty, and the next save would take that for what the person wrote.
  await flushToDisk(taken.map(path => join(root, path)))
  const changed = taken.length > 0
  const result = { changed, taken, ...(erased.length > 0 && { erased }), ...(noRoom.length > 0 && { noRoom }) }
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
  replace: Replace,
): Promise<boolean> {
  const target = savedPlace(root, path)
  const inTheWay = takenPlaceWords(root, path)
  if (inTheWay) throw new Error(inTheWay)
  return withScratch(root, 'take', async scratch => {
    let read = await fileAt(root, path, save, scratch)
    if (read !== 'written' && isPublished(root)) read = await fileAt(root, path, save, scratch, { online: true })
    if (read !== 'written' && (await isErasedAt(root, path, save))) return false
    if (read !== 'written') throw new Error('its content could not be read')
    replaceSaved(replace, scratch, target, () => unsaved(path))
    return true
  })
}

/** An edit made while the file came down is not written over. */
function replaceSaved(replace: Replace, from: string | null, place: string, isUnsaved: () => boolean): void {
  // A folder with nothing in it gives its place to a file.
  if (from !== null) dropEmptyFolders(dirname(place), place)
  const seen = fileStamp(place)
  if (isUnsaved() || !replace(from, place, seen)) throw new Error('it was changed meanwhile')
}
