import { rmdirSync, rmSync } from 'node:fs'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { dropEmptyFolders, isNameRefused, lstatAt } from '../../../base/files-and-folders.ts'
import { flushToDisk } from '../../../base/flush-to-disk.ts'
import { asFields, textsIn } from '../../../base/json-of.ts'
import { fewAtATime, inSteps } from '../../../base/pause.ts'
import { type Note, noteInHand, notesIn } from '../../../base/process-notes.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { firstFew } from '../../../base/texts.ts'
import { pathKey } from '../../../install/path-key.ts'
import { fullDriveRefusal } from '../../engine/free-space.ts'
import { heldOpenHere } from '../../engine/output/error-words.ts'
import { noteObeyedFiles } from '../../history/files-programs-obey.ts'
import { leftOutHere, readPosition, readPositionNow, UNREAD_POSITION } from '../../history/position.ts'
import { placeKey, roomTest } from '../../history/room-on-disk.ts'
import { noSaveWords, saveSignature } from '../../history/save-named.ts'
import { type DiffRow, versionDiffQuiet } from '../../history/version-diff.ts'
import { inViewTest } from '../../history/view-rules-file.ts'
import { filledTest, filledWords } from '../../projects/project-links.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { IN_HAND, tellsOfClashes } from '../../rules/own-folders.ts'
import { pathInProject } from '../../rules/path-in-project.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { noteForTurn, tellNext } from '../../turns/left-behind.ts'
import { heldOutOfSaves, heldOutWhy } from '../clashes/beside/held-out-of-saves.ts'
import { fileAt, isErasedAt, keptTo } from '../files/file-at.ts'
import { exchangeUnedited, fileStamp, moveInto, replaceUnedited } from '../files/put-in-place.ts'
import { dropTmp, tmpIn } from '../files/scratch.ts'
import {
  deletedHere,
  SAVE_FIRST,
  savedHere,
  takenPlaceWords,
  type UnsavedTest,
  unsavedTest,
} from '../files/unsaved-edits.ts'

/** How a pull ended, or a take of some files of a save. */
export type PullResult = {
  ok: boolean
  /** Files of the copy changed. */
  changed: boolean
  code?: string
  error?: string
  detail?: string
  /** What a refused download weighs, and what stands against it. */
  bytes?: number
  limit?: number | null
  free?: number | null
  /** Tells of many clashes that wait to be settled. */
  waiting?: string
  /** Says which folders the project linked there has nothing for any more. */
  unfilled?: string[]
  /** Tells where files went that lay here, shared no more, where others' have come now. */
  aside?: string
  /** The files taken. */
  taken?: string[]
  /** Files asked for whose text was erased from the history: they are left as they are. */
  erased?: string[]
  /** Files asked for that this disk cannot hold, or not beside the others: they are left out. */
  noRoom?: string[]
  /** Never-share lines that the move removed and that were put back. */
  keptNeverShare?: string[]
  /** Never-share lines that a taken never-share list no longer has. */
  droppedNeverShare?: string[]
}

export function notPulled(error: string): PullResult {
  return { ok: false, changed: false, error }
}

const FILES_AT_ONCE = 4

/**
 * Writes files and folders as a save has them into the copy, which stays where it is. Unsaved edits are refused. With
 * `whole` it is all of them or none.
 */
export async function takePart(
  folder: string,
  save: string,
  paths: readonly string[],
  { whole = false } = {},
): Promise<PullResult> {
  const { done, ...taken } = await takeInHand(folder, save, paths, { whole })
  done()
  return taken
}

/** The same for whoever saves the files next: until `done`, they are put back should this process be killed. */
export async function takeInHand(
  folder: string,
  save: string,
  paths: readonly string[],
  { whole }: { whole: boolean },
): Promise<PullResult & { done(): void }> {
  const root = resolve(folder)
  const notes: Note[] = []
  const done = () => {
    for (const note of notes) note.end()
  }
  if (!save) return { ...notPulled('which save? Part of a save names the save it comes from'), done }
  const taken = await holdingCopy(root, () => take(root, save, paths, whole, notes))
  noteObeyedFiles(root, taken?.taken ?? [])
  return { ...(taken ?? notPulled(`${basename(root)} is still working, try again in a moment`)), done }
}

const TAKEN = 'taken'

/** Files being written as `save` has them into a copy that stands on `here`. */
type TakenNote = { here: string; save: string; paths: string[] }

/** Notes it until the end of this turn, which saves them. */
export async function noteTaken(root: string, save: string, paths: string[]): Promise<void> {
  const here = (await readPosition(root))?.revision.toLowerCase()
  if (here) noteForTurn(root, TAKEN, { here, save, paths } satisfies TakenNote)
}

/** Gives files back the text of the copy's own save that somebody was killed over who was writing another save's there. */
export async function putBackTaken(root: string): Promise<void> {
  for (const { what, isLeft, end } of notesIn(root, IN_HAND, TAKEN)) {
    if (!isLeft) continue
    const { here, save, paths } = asFields(what) as Partial<TakenNote>
    const files = textsIn(paths)
    if (save && files.length > 0 && (await readPositionNow(root))?.revision.toLowerCase() === here) {
      for (const path of files) await asHere(root, path, save)
      tellNext(root, `a command was cut short that took ${firstFew(files)} from another save: the copy is as before`)
    }
    end()
  }
}

/** What somebody has written there since stays. */
async function asHere(root: string, path: string, taken: string): Promise<void> {
  const place = savedPlace(root, path)
  const seen = fileStamp(place)
  if (!(await savedHere(root, path, taken))) return
  const scratch = tmpIn(root, 'back')
  try {
    const kept = await keptTo(root, path, scratch)
    if (kept === 'written') replaceUnedited(root, scratch, place, seen)
    else if (kept === 'absent' && replaceUnedited(root, null, place, seen)) dropEmptyFolders(root, dirname(place))
  } finally {
    dropTmp(scratch)
  }
}

async function take(
  root: string,
  save: string,
  paths: readonly string[],
  whole: boolean,
  notes: Note[],
): Promise<PullResult> {
  const full = await fullDriveRefusal(root)
  if (full) return notPulled(full)
  const target = await saveSignature(root, save)
  if (!target) return notPulled(noSaveWords(root, save))
  const here = (await readPosition(root))?.revision.toLowerCase()
  if (!here) return notPulled(UNREAD_POSITION)
  const nothing: PullResult = { ok: true, changed: false, taken: [] }
  const diff = target === here ? { ok: true as const, files: [] } : await versionDiffQuiet(root, here, target)
  if (!diff.ok) return notPulled(diff.error || 'could not read what that save changes')

  const isNamed = namedTest(paths)
  // What was deleted here since the copy's save, both saves may hold alike: no difference between them tells of it.
  const between = new Set(diff.files.flatMap(pathsOf))
  const gone = (await deletedHere(root))
    .filter(path => !between.has(path))
    .map(path => ({ path, change: 'A' as const }))
  const named = [...diff.files, ...gone]
    .flatMap(apartFromClashes)
    // An earlier record of clashes would end, or open again, what others have settled or not since.
    .filter(({ path, fromPath }) => !tellsOfClashes(path) && (isNamed(path) || (fromPath && isNamed(fromPath))))
  // What is written there is in no save, and stays as it is whatever that project becomes.
  const isFilled = await filledTest(root)
  const concerned = named.filter(({ path }) => !isFilled(path))
  if (named.length > 0 && concerned.length === 0) return notPulled(filledWords(named.map(({ path }) => path)))
  const inView = inViewTest(root)
  const seen = concerned.filter(({ path }) => inView(path)).map(row => withinView(row, inView))
  if (seen.length === 0) return concerned.length === 0 ? nothing : notPulled(outOfViewWords(concerned))
  const unfit = (await leftOutHere(root)).flatMap(({ path, isLost }) => (isLost ? [] : path))
  const { rows, without } = withRoom(root, seen, new Set(unfit))

  const unsaved = await unsavedTest(root, rows.flatMap(pathsOf))
  if (typeof unsaved === 'string') return notPulled(unsaved)
  const left: DiffRow[] = []
  for (const row of rows) {
    // The person's own change may have left the file as that save has it. A moved one is never taken for that.
    const isGone = row.change === 'D' && !lstatAt(join(root, row.path))
    const isTaken = !row.fromPath && (isGone || (unsaved(row.path) && (await savedHere(root, row.path, target))))
    if (!isTaken) left.push(row)
  }
  const telling = (taken: PullResult): PullResult => {
    const noRoom = [...without, ...(taken.noRoom ?? [])]
    return noRoom.length > 0 ? { ...taken, noRoom } : taken
  }
  if (left.length === 0) return telling(nothing)
  const blocked = left.flatMap(pathsOf).filter(unsaved)
  if (blocked.length > 0) return notPulled(await saveThemFirst(root, blocked))

  const staying = new Set(
    diff.files.filter(({ change }) => change !== 'D').map(({ path }) => pathKey(join(root, path))),
  )
  const replaced: Replaced = []
  const note: TakenNote = { here, save: target, paths: left.flatMap(pathsOf) }
  notes.push(noteInHand(root, IN_HAND, TAKEN, note))
  try {
    const written = await writeRows(root, target, left, staying, unsaved, replaced)
    if (written.ok || !whole) return telling(written)
    await putBack(root, replaced)
    return notPulled(`${written.error?.split(';', 1)[0]}: the others are as before`)
  } finally {
    dropTmp(...replaced.flatMap(({ was }) => was ?? []))
  }
}

/** A file set aside for a clash that became one of the project's own, or the reverse, is two files to a person. */
function apartFromClashes(row: DiffRow): DiffRow[] {
  const { path, fromPath } = row
  if (!fromPath || tellsOfClashes(path) === tellsOfClashes(fromPath)) return [row]
  return [
    { change: 'A', path },
    { change: 'D', path: fromPath },
  ]
}

/** A moved file's earlier place is left alone where the copy keeps nothing: what lies there is the person's. */
function withinView({ fromPath, ...row }: DiffRow, inView: (path: string) => boolean): DiffRow {
  return fromPath && inView(fromPath) ? { ...row, fromPath } : row
}

/** Without the files that can't be here. What lies under their names is another file's. */
function withRoom(root: string, all: DiffRow[], unfit: ReadonlySet<string>): { rows: DiffRow[]; without: string[] } {
  const hasPlace = roomTest(root)
  const isHere = (path: string) => !unfit.has(path) && hasPlace(path)
  const leaving = all.flatMap(({ change, path, fromPath }) => fromPath ?? (change === 'D' ? path : [])).filter(isHere)
  const isFree = roomTest(root, leaving)
  // Where the disk folds letter case, a file that comes in the place of one that goes takes its name along.
  const placesOf = (isMeant: (row: DiffRow) => boolean) =>
    new Map(all.filter(isMeant).map(({ path }) => [placeKey(root, path), path]))
  const [going, coming] = [placesOf(({ change }) => change === 'D'), placesOf(({ change }) => change !== 'D')]
  const rows: DiffRow[] = []
  const without: string[] = []
  for (const { fromPath, ...row } of all) {
    const place = placeKey(root, row.path)
    if (row.change === 'D' && coming.has(place)) continue
    const from = fromPath ?? (row.change === 'D' ? undefined : going.get(place))
    if (!(row.change === 'D' ? isHere : isFree)(row.path)) without.push(row.path)
    else rows.push(from !== undefined && isHere(from) ? { ...row, fromPath: from } : row)
  }
  return { rows, without }
}

function pathsOf({ path, fromPath }: DiffRow): string[] {
  return fromPath ? [path, fromPath] : [path]
}

/** Whether a path is one of those named or lies below one; "." is the whole project. */
function namedTest(paths: readonly string[]): (path: string) => boolean {
  if (paths.some(path => pathInProject(path) === '.')) return () => true
  // A backslash stands between names for some callers, and in a name for others.
  const forms = paths.flatMap(path => [pathInProject(path), pathInProject(path, sep)])
  const named = new Set(forms.filter(path => path !== ''))
  return path => {
    for (let at = path; at !== ''; at = at.slice(0, Math.max(0, at.lastIndexOf('/')))) if (named.has(at)) return true
    return false
  }
}

function outOfViewWords(rows: DiffRow[]): string {
  const [are, them] = rows.length === 1 ? ['is', 'it'] : ['are', 'them']
  return `${firstFew(rows.map(({ path }) => path))} ${are} outside what this copy keeps: take ${them} in first (\`quarn sparse-checkout add\`), then ask again`
}

async function saveThemFirst(root: string, paths: string[]): Promise<string> {
  const isHeld = new Set(await heldOutOfSaves(root))
  const [held] = await heldOutWhy(
    root,
    paths.filter(path => isHeld.has(path)),
  )
  if (held) return `${held.path} is in the way, and no save takes it (${held.why}): ${held.how}, then ask again`
  return `${SAVE_FIRST}you have unsaved changes to ${firstFew([...new Set(paths)])}, which that save also changes`
}

/** Deletions come first, so that a file can take the place of a folder. `staying` are the places that hold a file in that save. */
async function writeRows(
  root: string,
  save: string,
  rows: DiffRow[],
  staying: ReadonlySet<string>,
  unsaved: UnsavedTest,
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
