import { copyFileSync, existsSync, rmSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { readRegularFile } from '../../../src/base/files-and-folders.ts'
import { replaceFile } from '../../../src/base/replace-file.ts'
import { savedPlace } from '../../../src/base/stored-path.ts'
import { atomically, fact, setFact, sql } from '../../store/database.ts'
import { hasPiece, PieceDamaged } from '../../store/pieces.ts'
import { type Copy, tryLockCopy } from '../copy.ts'
import { type LeftOut, noteLeftOut } from '../left-out.ts'
import { isLost, missingFrom, needPieces } from '../missing-pieces.ts'
import { asFailure } from '../output/failure.ts'
import { workingFiles } from '../position.ts'
import { entryAt, hashOnDisk } from './disk-files.ts'
import { isMarked } from './file-mode.ts'
import { folderOf, isReady } from './ready-files.ts'
import { keepSeen } from './seen.ts'
import { ASIDE, dropAside, type Moved, makeFolder, type Replacement, removeFile, writeFiles } from './write-files.ts'

type UndoRow = { path: string; hash: string | null; executable: number; becomes: string | null }

type Replacing = {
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
  asked: Replacement[],
  state: () => void,
  { view, becomes = workingFiles(copy), tell }: Replacing = {},
): string[] {
  const { store, ready } = copy
  // What lies ready came with its content.
  const others = ready ? asked.filter(({ path }) => !isReady(ready, path)) : asked
  needPieces(
    copy,
    others.map(file => file.hash),
  )
  const [files, lost] = withoutLost(copy, asked)
  const oldView = view === undefined ? undefined : readView(copy)
  // In a folder that somebody sent, a link there would lead what is set aside anywhere.
  dropAside(copy)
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
      if (view !== undefined) setFact(store, 'view', view)
      noteLeftOut(
        copy,
        asked.map(file => file.path),
        new Map([...left.map(path => [path, null] as const), ...lost]),
      )
      for (const [folder, records] of seen) keepSeen(store, folder, records)
      forgetUndo(copy)
    })
    dropAside(copy)
    return [...left, ...lost.keys()]
  } catch (error) {
    undo(copy)
    throw missingFrom(error) ? error : asFailure(error)
  }
}

/** What the vault has lost leaves the older version where it is; but an edit in its place stays one. */
function withoutLost(copy: Copy, asked: Replacement[]): [files: Replacement[], lost: LeftOut] {
  const lost = asked.filter(({ hash }) => isLost(copy, hash))
  if (lost.length === 0) return [asked, new Map()]
  return [
    asked.filter(file => !lost.includes(file)),
    new Map(lost.map(({ path, looked, was }) => [path, (looked && was?.hash) || null])),
  ]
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
  // Its drive was taken out, or somebody moved it: the next run there puts back what is noted in it.
  if (!existsSync(copy.dot)) return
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
    else fromAside.push({ path, aside: savedPlace(copy.dot, `${ASIDE}/${basename(hash)}`) })
  }
  writeWhatIsWhole(copy, back)
  for (const { path, aside } of fromAside) {
    if (!statSync(aside, { throwIfNoEntry: false })?.isFile()) continue
    removeFile(copy, path)
    makeFolder(copy, folderOf(path))
    copyFileSync(aside, join(copy.folder, path))
  }
  const view = fact(copy.store, 'undo-view')
  if (view !== undefined) writeView(copy, (JSON.parse(view) as string | null) ?? undefined)
  atomically(copy.store, () => forgetUndo(copy))
  dropAside(copy)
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

function readView(copy: Copy): string | undefined {
  try {
    return readRegularFile(join(copy.dot, 'view')).toString()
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
  replaceFile(file, text)
}
