import {
  copyFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  type Stats,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { dropEmptyFolders } from '../../src/base/drop-empty-folders.ts'
import { atomically, fact, setFact, sql } from '../store/database.ts'
import { folderAt } from '../store/file-lists.ts'
import { hasPiece, PieceDamaged, writePiece } from '../store/pieces.ts'
import { type Copy, tryLockCopy } from './copy.ts'
import { entryAt, fileOnDisk, hashOnDisk, isOtherProject } from './disk-files.ts'
import { canBeHere, inPlaceOf, noteRemoved, noteWritten, respell } from './disk-names.ts'
import { asFailure, Failure, localChanges } from './failure.ts'
import { isMarked } from './file-mode.ts'
import { noteLeftOut } from './left-out.ts'
import { missingFrom, needPieces } from './missing.ts'
import { workingFiles } from './position.ts'
import { isFresh, keepSeen, type SeenFolder, seenFolder, seenNow } from './seen.ts'

/** A file to write, or (without `hash`) to remove. */
export type Replacement = {
  path: string
  hash: string | undefined
  size: number
  executable?: boolean | undefined
  /** What the disk holds, null for nothing; undefined when the store does not have it, so that it cannot be put back. */
  was: { hash: string; executable: boolean } | null | undefined
  /** How the disk looked when this was planned. A file that a person changed since is not replaced. */
  looked?: Stats | null
}

/** How far a run is that replaces files: the one just done, and the counts so far. */
export type Moved = { path: string; files: number; deleted: number; bytes: number; all: Replacement[] }

type UndoRow = { path: string; hash: string | null; executable: number; becomes: string | null }

export type Replacing = {
  /** The copy's view from now on. */
  view?: string
  /** The file list that the copy stands on afterwards, when it is another one. */
  becomes?: string
  tell?: ((moved: Moved) => void) | undefined
}

/**
 * Replaces working files and then the copy's state, so that both happen or neither. What the files were is noted
 * first: a run that fails puts them back itself, and for one that was killed the next run does. Answers the paths of files
 * that this disk cannot hold, which stay out of the folder.
 */
export function replaceFiles(
  copy: Copy,
  files: Replacement[],
  state: () => void,
  { view, becomes = workingFiles(copy), tell }: Replacing = {},
): string[] {
  needPieces(
    copy,
    files.map(file => file.hash),
  )
  const { store } = copy
  const oldView = view === undefined ? undefined : readView(copy)
  atomically(store, () => {
    const note = sql(store, 'insert or replace into undo values (?, ?, ?, ?)')
    for (const { path, was, hash } of files) {
      if (was !== undefined) note.run(path, was?.hash ?? null, was?.executable ? 1 : 0, hash ?? null)
    }
    if (view !== undefined) setFact(store, 'undo-view', JSON.stringify(oldView ?? null))
  })
  try {
    const { seen, left } = writeFiles(copy, files, becomes, tell)
    if (view !== undefined) writeView(copy, view)
    atomically(store, () => {
      state()
      noteLeftOut(
        copy,
        files.map(file => file.path),
        left,
      )
      for (const [folder, records] of seen) keepSeen(store, folder, records)
      forgetUndo(copy)
    })
    rmSync(asideFolder(copy), { recursive: true, force: true })
    return left
  } catch (error) {
    undo(copy)
    throw missingFrom(error) ? error : asFailure(error)
  }
}

/**
 * Puts back what a killed run left half-way, before a run that only reads. That one goes on in any case: when the lock is
 * held, another run is at work, and what cannot be put back now, on a full disk, stops the next run that changes files.
 */
export function recover(copy: Copy): void {
  if (!unfinished(copy)) return
  try {
    const lock = tryLockCopy(copy)
    if (!lock) return
    try {
      recoverLocked(copy)
    } finally {
      lock.release()
    }
  } catch {
    // See above.
  }
}

/** As `recover`, for a run that holds the lock. */
export function recoverLocked(copy: Copy): void {
  if (unfinished(copy)) undo(copy)
}

function unfinished(copy: Copy): boolean {
  return (
    sql(copy.store, 'select 1 from undo limit 1').get() !== undefined || fact(copy.store, 'undo-view') !== undefined
  )
}

function undo(copy: Copy): void {
  const rows = sql<UndoRow>(copy.store, 'select * from undo').all()
  const back: Replacement[] = []
  const fromAside: { path: string; aside: string }[] = []
  for (const { path, hash, executable, becomes } of rows) {
    // Only what the stopped run wrote is taken back; anything else at the path is the person's.
    const here = hashOnDisk(copy, path)
    const isBack =
      here === (hash ?? undefined) && (hash === null || isMarked(entryAt(copy, path)!) === (executable === 1))
    if (here !== (becomes ?? undefined) || isBack) continue
    if (hash === null || hasPiece(copy.store, hash))
      back.push({ path, hash: hash ?? undefined, size: 0, executable: executable === 1, was: undefined })
    else fromAside.push({ path, aside: join(asideFolder(copy), basename(hash)) })
  }
  writeWhatIsWhole(copy, back)
  for (const { path, aside } of fromAside) {
    if (!existsSync(aside)) continue
    removeFile(copy, path)
    makeFolder(copy, folderOf(path))
    copyFileSync(aside, join(copy.folder, path))
  }
  const view = fact(copy.store, 'undo-view')
  if (view !== undefined) writeView(copy, (JSON.parse(view) as string | null) ?? undefined)
  atomically(copy.store, () => forgetUndo(copy))
  rmSync(asideFolder(copy), { recursive: true, force: true })
}

function asideFolder(copy: Copy): string {
  return join(copy.dot, 'outgoing')
}

/** A file that lay here before its copy was made has its content in no store: it is kept until the run has ended. */
function setAside(copy: Copy, { path, was }: Replacement): void {
  if (!was || hasPiece(copy.store, was.hash)) return
  const aside = join(asideFolder(copy), was.hash)
  if (existsSync(aside)) return
  mkdirSync(asideFolder(copy), { recursive: true })
  try {
    linkSync(join(copy.folder, path), aside)
  } catch {
    copyFileSync(join(copy.folder, path), aside)
  }
}

/** A run is taken back as far as it goes: damaged content must not stop every later run too. */
function writeWhatIsWhole(copy: Copy, files: Replacement[]): void {
  try {
    writeFiles(copy, files, workingFiles(copy))
  } catch (error) {
    if (!(error instanceof PieceDamaged)) throw error
    const whole = files.filter(file => file.hash !== error.hash)
    writeWhatIsWhole(copy, whole)
  }
}

function forgetUndo(copy: Copy): void {
  sql(copy.store, 'delete from undo').run()
  setFact(copy.store, 'undo-view', undefined)
}

/**
 * Removals first, so that a file can take a folder's place and the other way round. `becomes` is the file list that the
 * folder is to show.
 */
function writeFiles(
  copy: Copy,
  files: Replacement[],
  becomes: string,
  tell?: (moved: Moved) => void,
): { seen: Map<string, SeenFolder>; left: string[] } {
  const moved: Moved = { path: '', files: 0, deleted: 0, bytes: 0, all: files }
  let told = 0
  const done = (file: Replacement) => {
    if (file.hash === undefined) moved.deleted++
    else moved.files++
    moved.path = file.path
    moved.bytes += file.size
    if (!tell || (moved.files + moved.deleted < files.length && Date.now() - told < 50)) return
    told = Date.now()
    tell(moved)
  }
  const seen = new Map<string, SeenFolder>()
  const folderSeen = (folder: string): SeenFolder => {
    let records = seen.get(folder)
    if (!records) seen.set(folder, (records = seenFolder(copy.store, folder)))
    return records
  }
  for (const file of files) {
    if (file.hash !== undefined) continue
    stopIfChanged(copy, file)
    setAside(copy, file)
    removeFile(copy, file.path)
    folderSeen(folderOf(file.path)).delete(nameOf(file.path))
    done(file)
  }
  const scratch = join(copy.dot, 'incoming')
  rmSync(scratch, { recursive: true, force: true })
  mkdirSync(scratch, { recursive: true })
  const ready = new Set<string>()
  const written: Replacement[] = []
  const left: string[] = []
  for (const [index, file] of files.entries()) {
    // Content erased from the history leaves its file out.
    if (file.hash === undefined || !hasPiece(copy.store, file.hash)) continue
    const folder = folderOf(file.path)
    if (!hasRoom(copy, file.path, becomes) || !(ready.has(folder) || isTaken(() => makeFolder(copy, folder)))) {
      left.push(file.path)
      continue
    }
    ready.add(folder)
    const target = join(copy.folder, file.path)
    const incoming = join(scratch, String(index))
    writePiece(copy.store, file.hash, incoming, file.executable ? 0o777 : 0o666)
    stopIfChanged(copy, file)
    setAside(copy, file)
    clearWay(copy, file.path)
    if (!isTaken(() => renameSync(incoming, target))) {
      left.push(file.path)
      continue
    }
    noteWritten(copy, file.path)
    written.push(file)
    done(file)
  }
  for (const { path, hash } of written) {
    const stats = entryAt(copy, path)
    const record = stats && seenNow(nameOf(path), stats, hash!)
    if (record) folderSeen(folderOf(path)).set(nameOf(path), record)
    else folderSeen(folderOf(path)).delete(nameOf(path))
  }
  rmSync(scratch, { recursive: true, force: true })
  return { seen, left }
}

/** Drives made for other systems refuse some names that this system allows. */
function isTaken(write: () => void): boolean {
  try {
    write()
    return true
  } catch (error) {
    const { code = '', dest, path = '' } = error as NodeJS.ErrnoException & { dest?: string }
    if (!NAME_REFUSED.has(code) || !existsSync(dirname(dest ?? path))) throw error
    return false
  }
}

const NAME_REFUSED = new Set(['EINVAL', 'ENOENT', 'EILSEQ', 'ENAMETOOLONG'])

/**
 * Whether the disk can hold a file of a save beside the others. On one that folds letter case, a folder spelled otherwise is
 * given the save's spelling, unless the save has both.
 */
function hasRoom(copy: Copy, path: string, becomes: string): boolean {
  if (!canBeHere(path)) return false
  const there = inPlaceOf(copy, path)
  if (there === undefined) return true
  if (!entryAt(copy, there)?.isDirectory() || folderAt(copy.store, becomes, there)) return false
  respell(copy, there, path)
  return hasRoom(copy, path, becomes)
}

/** A person may save a file while others are being replaced. */
function stopIfChanged(copy: Copy, { path, looked, size, was }: Replacement): void {
  if (looked === undefined) return
  const now = fileOnDisk(copy, path)
  const same = looked
    ? now?.mtimeMs === looked.mtimeMs &&
      now.ctimeMs === looked.ctimeMs &&
      now.size === looked.size &&
      (!isFresh(now) || hashOnDisk(copy, path) === was?.hash)
    : !now
  if (!same) throw localChanges([{ path, incoming: size }])
}

function folderOf(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf('/')))
}

function nameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1)
}

/** Makes a folder and those above it; never through a link, which could lead out of the copy, nor in another project. */
function makeFolder(copy: Copy, folder: string): void {
  let at = ''
  for (const name of folder === '' ? [] : folder.split('/')) {
    at += at === '' ? name : `/${name}`
    const stats = entryAt(copy, at)
    if (stats?.isDirectory()) {
      if (isOtherProject(copy, at))
        throw new Failure(`${at} is a project of its own, so no file of this one is written there`)
      continue
    }
    if (stats) unlinkSync(join(copy.folder, at))
    mkdirSync(join(copy.folder, at))
    noteWritten(copy, at)
  }
}

/** A folder without files gives way to a file. */
function clearWay(copy: Copy, path: string): void {
  if (!entryAt(copy, path)?.isDirectory()) return
  try {
    rmdirSync(join(copy.folder, path))
  } catch {
    throw new Failure(`${path} is a folder with files of its own, and a file must take its place`)
  }
}

function removeFile(copy: Copy, path: string): void {
  const target = join(copy.folder, path)
  if (!fileOnDisk(copy, path)) return
  unlinkSync(target)
  dropEmptyFolders(copy.folder, dirname(target))
  noteRemoved(copy, path)
}

function readView(copy: Copy): string | undefined {
  try {
    return readFileSync(join(copy.dot, 'view'), 'utf8')
  } catch {
    return undefined
  }
}

function writeView(copy: Copy, text: string | undefined): void {
  const file = join(copy.dot, 'view')
  if (text === undefined) {
    rmSync(file, { force: true })
    return
  }
  const ready = join(copy.dot, 'view.new')
  writeFileSync(ready, text)
  renameSync(ready, file)
}
