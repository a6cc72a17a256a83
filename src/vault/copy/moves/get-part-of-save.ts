import { basename, join, resolve, sep } from 'node:path'
import { lstatAt } from '../../../base/files-and-folders.ts'
import type { Note } from '../../../base/process-notes.ts'
import { firstFew } from '../../../base/texts.ts'
import { pathKey } from '../../../install/path-key.ts'
import { fullDriveRefusal } from '../../engine/free-space.ts'
import { noteObeyedFiles } from '../../history/files-programs-obey.ts'
import { leftOutHere, readPosition, UNREAD_POSITION } from '../../history/position.ts'
import { placeKey, roomTest } from '../../history/room-on-disk.ts'
import { noSaveWords, saveSignature } from '../../history/save-named.ts'
import { changedPlaces, type DiffRow, versionDiffQuiet } from '../../history/version-diff.ts'
import { inViewTest } from '../../history/view-rules-file.ts'
import { filledTest, filledWords } from '../../projects/project-links.ts'
import { tellsOfClashes } from '../../rules/own-folders.ts'
import { pathInProject } from '../../rules/path-in-project.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { heldOutAmong } from '../clashes/beside/held-out-of-saves.ts'
import { deletedHere, SAVE_FIRST, savedHere, type UnsavedTest, unsavedTest } from '../files/unsaved-edits.ts'
import { notPulled, type PullResult } from './pull-result.ts'
import { noteTaking } from './taken-files.ts'
import { writeFromSave } from './write-from-save.ts'

/** Writes files and folders as a save has them into the copy, which stays where it is. Unsaved edits are refused. */
export async function takePart(folder: string, save: string, paths: readonly string[]): Promise<PullResult> {
  const { done, ...taken } = await takeInHand(folder, save, paths, false)
  done()
  return taken
}

/**
 * The same with all of them or none, for whoever saves them next: until `done`, they are put back should this process be
 * killed.
 */
export function takeWhole(folder: string, save: string, paths: readonly string[]): Promise<InHand> {
  return takeInHand(folder, save, paths, true)
}

type InHand = PullResult & { done(): void }

async function takeInHand(folder: string, save: string, paths: readonly string[], whole: boolean): Promise<InHand> {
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
  const diff = target === here ? { ok: true as const, files: [] } : await versionDiffQuiet(root, here, target)
  if (!diff.ok) return notPulled(diff.error || 'could not read what that save changes')
  const meant = await rowsMeant(root, diff.files, paths)
  if (typeof meant === 'string') return notPulled(meant)
  if (meant.length === 0) return { ok: true, changed: false, taken: [] }
  const unfit = (await leftOutHere(root)).flatMap(({ path, isLost }) => (isLost ? [] : path))
  const { rows, without } = withRoom(root, meant, new Set(unfit))
  const unsaved = await unsavedTest(root, changedPlaces(rows))
  if (typeof unsaved === 'string') return notPulled(unsaved)
  const left = await stillToTake(root, target, rows, unsaved)
  const blocked = changedPlaces(left).filter(unsaved)
  if (blocked.length > 0) return notPulled(await saveThemFirst(root, blocked))

  const staying = diff.files.flatMap(({ change, path }) => (change === 'D' ? [] : [pathKey(join(root, path))]))
  if (left.length > 0) notes.push(noteTaking(root, { here, save: target, paths: changedPlaces(left) }))
  const taken = await writeFromSave(root, target, left, { staying: new Set(staying), unsaved, whole })
  const noRoom = [...without, ...(taken.noRoom ?? [])]
  return noRoom.length > 0 ? { ...taken, noRoom } : taken
}

/** The rows of a difference that somebody's names mean, with what they deleted here. A text says why none can be taken. */
async function rowsMeant(
  root: string,
  files: readonly DiffRow[],
  names: readonly string[],
): Promise<DiffRow[] | string> {
  const isNamed = namedTest(names)
  // What was deleted here since the copy's save, both saves may hold alike: no difference between them tells of it.
  const between = new Set(changedPlaces(files))
  const gone = (await deletedHere(root))
    .filter(path => !between.has(path))
    .map(path => ({ path, change: 'A' as const }))
  const named = [...files, ...gone]
    .flatMap(apartFromClashes)
    // An earlier record of clashes would end, or open again, what others have settled or not since.
    .filter(({ path, fromPath }) => !tellsOfClashes(path) && (isNamed(path) || (fromPath && isNamed(fromPath))))
  // What is written there is in no save, and stays as it is whatever that project becomes.
  const isFilled = await filledTest(root)
  const concerned = named.filter(({ path }) => !isFilled(path))
  if (named.length > 0 && concerned.length === 0) return filledWords(named.map(({ path }) => path))
  const inView = inViewTest(root)
  const seen = concerned.filter(({ path }) => inView(path)).map(row => withinView(row, inView))
  return concerned.length > 0 && seen.length === 0 ? outOfViewWords(concerned) : seen
}

/** Without what the person's own change has left as that save has it. A moved file is never taken for that. */
async function stillToTake(root: string, save: string, rows: DiffRow[], unsaved: UnsavedTest): Promise<DiffRow[]> {
  const left: DiffRow[] = []
  for (const row of rows) {
    const isGone = row.change === 'D' && !lstatAt(join(root, row.path))
    const isTaken = !row.fromPath && (isGone || (unsaved(row.path) && (await savedHere(root, row.path, save))))
    if (!isTaken) left.push(row)
  }
  return left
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
  const [held] = await heldOutAmong(root, paths)
  if (held) return `${held.path} is in the way, and no save takes it (${held.why}): ${held.how}, then ask again`
  return `${SAVE_FIRST}you have unsaved changes to ${firstFew([...new Set(paths)])}, which that save also changes`
}
