import {
  chmodSync,
  copyFileSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  rmdirSync,
  rmSync,
  type Stats,
  unlinkSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { canBeHere } from '../../../src/base/file-names.ts'
import { dropEmptyFolders, isNameRefused } from '../../../src/base/files-and-folders.ts'
import { flushToDiskSync } from '../../../src/base/flush-to-disk.ts'
import { renameOver } from '../../../src/base/replace-file.ts'
import { folderAt } from '../../store/file-lists.ts'
import { isFresh } from '../../store/fresh.ts'
import { hasPiece, writePiece } from '../../store/pieces.ts'
import type { Copy } from '../copy.ts'
import { Failure, localChanges } from '../output/failure.ts'
import { accessOf, closedFiles } from './closed-files.ts'
import { entryAt, fileOnDisk, hashOnDisk, isOtherProject } from './disk-files.ts'
import { inPlaceOf, noteRemoved, noteWritten, respell } from './disk-names.ts'
import { isGitHead } from './git-head.ts'
import { dropReady, folderOf, placeReady } from './ready-files.ts'
import { type SeenFolder, seenFolder, seenNow } from './seen.ts'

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

type Counts = { files: number; deleted: number; bytes: number }
/** How far a run is that replaces files: the one just done, and the counts so far and at the end. */
export type Moved = Counts & { path: string; all: Counts }

/**
 * Removals first, so that a file can take a folder's place and the other way round. `becomes` is the file list that the
 * folder is to show.
 */
export function writeFiles(copy: Copy, files: Replacement[], becomes: string, tell?: (moved: Moved) => void): Shown {
  makeOwn(copy, INCOMING)
  const scratch = mkdtempSync(join(copy.dot, INCOMING, '-'))
  const gone: Gone[] = []
  try {
    return writeAll(copy, files, becomes, scratch, gone, tell)
  } finally {
    stopIfWritten(copy, gone)
    dropScratch(copy)
  }
}

/** Makes a folder in the engine's own, but never that one anew: its drive was taken out, or somebody moved the copy away. */
function makeOwn(copy: Copy, name: string): void {
  if (!existsSync(join(copy.dot, name))) mkdirSync(join(copy.dot, name))
}

/** Where in the engine's folder files lie that are being written, and those that they replace. */
const INCOMING = 'incoming'

/**
 * Windows deletes no file that another program holds open, under its second name neither. What stays is dropped before a
 * later run looks at files: their times change with it.
 */
export function dropScratch(copy: Copy): void {
  try {
    rmSync(join(copy.dot, INCOMING), { recursive: true, force: true })
  } catch {
    // See above.
  }
}

type Shown = { seen: Map<string, SeenFolder>; left: string[] }

function writeAll(
  copy: Copy,
  files: Replacement[],
  becomes: string,
  scratch: string,
  gone: Gone[],
  tell?: (moved: Moved) => void,
): Shown {
  const coming = files.filter(file => file.hash !== undefined)
  const all = {
    files: coming.length,
    deleted: files.length - coming.length,
    bytes: coming.reduce((sum, file) => sum + file.size, 0),
  }
  const moved: Moved = { path: '', files: 0, deleted: 0, bytes: 0, all }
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
    keepGone(copy, file, scratch, gone)
    removeFile(copy, file.path)
    folderSeen(folderOf(file.path)).delete(nameOf(file.path))
    done(file)
  }
  const { ready } = copy
  delete copy.ready
  const { isPlaced, seen: placed } = ready ? placeReady(copy, ready, coming) : NONE_READY
  for (const [folder, records] of placed) seen.set(folder, records)
  dropReady(copy)
  const closed = closedFiles(copy)
  const made = new Set<string>()
  const written: { path: string; hash: string; madeAt: number }[] = []
  const left: string[] = []
  for (const [index, file] of coming.entries()) {
    if (isPlaced(file.path)) {
      done(file)
      continue
    }
    const incoming = join(scratch, String(index))
    // Content erased from the history leaves its file out.
    if (!writePiece(copy.store, file.hash!, incoming, accessOf(closed, file.path, file.executable))) continue
    if (isGitHead(file.path, incoming)) {
      left.push(file.path)
      continue
    }
    const folder = folderOf(file.path)
    if (!hasRoom(copy, file.path, becomes) || !(made.has(folder) || isTaken(() => makeFolder(copy, folder)))) {
      left.push(file.path)
      continue
    }
    made.add(folder)
    stopIfChanged(copy, file)
    setAside(copy, file)
    clearWay(copy, file.path)
    keepGone(copy, file, scratch, gone)
    const { mtimeMs: madeAt, mode } = lstatSync(incoming)
    keepAccess(incoming, mode, file)
    if (!isTaken(() => renameOver(incoming, join(copy.folder, file.path), TRIES, 150))) {
      left.push(file.path)
      continue
    }
    noteWritten(copy, file.path)
    written.push({ path: file.path, hash: file.hash!, madeAt })
    done(file)
  }
  // A power cut would leave them empty, and the next save would take that for what the person wrote.
  if (written.length <= FLUSHED_MOST) for (const { path } of written) flushToDiskSync(join(copy.folder, path))
  for (const { path, hash, madeAt } of written) {
    const stats = entryAt(copy, path)
    // Somebody may have written into it since.
    const record = stats?.mtimeMs === madeAt ? seenNow(nameOf(path), stats, hash) : undefined
    if (record) folderSeen(folderOf(path)).set(nameOf(path), record)
    else folderSeen(folderOf(path)).delete(nameOf(path))
  }
  return { seen, left }
}

/** Whoever could read or write a file before can do so still, and nobody else. */
function keepAccess(incoming: string, mode: number, { looked, executable }: Replacement): void {
  if (!looked || process.platform === 'win32' || ((looked.mode ^ mode) & 0o666) === 0) return
  const access = looked.mode & 0o666
  chmodSync(incoming, access | (executable ? (access & 0o444) >> 2 : 0))
}

/** With more of them a person would wait for the disk. */
const FLUSHED_MOST = 100

/** Windows refuses to replace a file that another program has open; one that only looks through it is soon done. */
const TRIES = process.platform === 'win32' ? 10 : 1

const NONE_READY: ReturnType<typeof placeReady> = { isPlaced: () => false, seen: new Map() }

/** Where in the engine's folder files lie until the run has ended whose content no store has. */
export const ASIDE = 'outgoing'

export function dropAside(copy: Copy): void {
  rmSync(join(copy.dot, ASIDE), { recursive: true, force: true })
}

/** A file that lay here before its copy was made has its content in no store. */
function setAside(copy: Copy, { path, was }: Replacement): void {
  if (!was || hasPiece(copy.store, was.hash)) return
  const aside = join(copy.dot, ASIDE, was.hash)
  if (existsSync(aside)) return
  makeOwn(copy, ASIDE)
  try {
    linkSync(join(copy.folder, path), aside)
  } catch {
    copyFileSync(join(copy.folder, path), aside)
  }
}

/** Drives made for other systems refuse some names that this system allows. */
function isTaken(write: () => void): boolean {
  try {
    write()
    return true
  } catch (error) {
    if (!isNameRefused(error)) throw error
    return false
  }
}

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

/** A file that another one replaced, or none, by a second name: whoever was writing to it goes on there. */
type Gone = { file: Replacement; was: string }

function keepGone(copy: Copy, file: Replacement, scratch: string, gone: Gone[]): void {
  if (!file.looked) return
  const was = join(scratch, `gone-${gone.length}`)
  try {
    linkSync(join(copy.folder, file.path), was)
    gone.push({ file, was })
  } catch {
    // This disk knows no second names.
  }
}

/** What a person wrote in the very moment in which their file was replaced is put back, and stops the run as any edit does. */
function stopIfWritten(copy: Copy, gone: Gone[]): void {
  const edited = gone.filter(({ file: { looked }, was }) => {
    const now = lstatSync(was)
    return now.mtimeMs !== looked!.mtimeMs || now.size !== looked!.size
  })
  for (const { file, was } of edited) {
    makeFolder(copy, folderOf(file.path))
    renameOver(was, join(copy.folder, file.path))
  }
  if (edited.length > 0) throw localChanges(edited.map(({ file }) => ({ path: file.path, incoming: file.size })))
}

function nameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1)
}

/** Makes a folder and those above it; never through a link, which could lead out of the copy, nor in another project. */
export function makeFolder(copy: Copy, folder: string): void {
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
    throw new Failure(
      `${path} is a folder with files of its own, and a file must take its place: move the folder away first`,
    )
  }
}

export function removeFile(copy: Copy, path: string): void {
  const target = join(copy.folder, path)
  if (!fileOnDisk(copy, path)) return
  unlinkSync(target)
  dropEmptyFolders(copy.folder, dirname(target))
  noteRemoved(copy, path)
}
