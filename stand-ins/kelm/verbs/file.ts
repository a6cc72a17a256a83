/*
 * Carries out the verbs that follow `file`, each a function picked from one table by the first
 * word. Most of them choose a list of files, that of the save named or of the working save, and
 * look paths up in it; `hash` reads the disk instead. The history walks from save to save and
 * follows the file to its earlier paths. Where saved content is needed, `needPieces` is called
 * before it is read. Only `obliterate` runs under `changeCopy`, the others under `readCopy`.
 */
import { existsSync, rmSync } from 'node:fs'
import { resolve } from 'node:path'
import { isHash } from '../../../src/base/ids.ts'
import { isErased } from '../../store/erased.ts'
import { EMPTY_LIST, type FileEntry, fileAt, folderAt, placeOf } from '../../store/file-lists.ts'
import { isOwnName } from '../../store/guarded-folders.ts'
import { obliteratePaths, obliteratePiece } from '../../store/obliterate.ts'
import { readPiece, writePiece } from '../../store/pieces.ts'
import { line, metadataOf, needSave, type Save } from '../../store/saves.ts'
import { slicesOf } from '../../store/slices.ts'
import type { Copy } from '../copy.ts'
import { accessOf, closedFiles } from '../disk/closed-files.ts'
import { entryAt, hashOnDisk } from '../disk/disk-files.ts'
import { replaceFiles } from '../disk/replace-files.ts'
import { findSave } from '../find-save.ts'
import { needPieces, notOnVault } from '../missing-pieces.ts'
import { namedPaths, projectPath } from '../named-paths.ts'
import { Failure } from '../output/failure.ts'
import { positionOf, workingFiles } from '../position.ts'
import type { Run } from '../run.ts'
import { changeCopy, readCopy } from '../with-copy.ts'
import { printMetadata } from './history.ts'

const VERBS: Record<string, (run: Run, copy: Copy) => void> = { info, hash, read, history, write, dump, obliterate }

export async function file(run: Run): Promise<void> {
  const [what = ''] = run.call.words
  // `hasOwn` keeps words such as `toString`, which every object inherits, from being taken for
  // verbs.
  const verb = Object.hasOwn(VERBS, what) ? VERBS[what] : undefined
  if (!verb) throw new Failure(`kelm has no verb "file ${what}"`)
  await (what === 'obliterate' ? changeCopy : readCopy)(run, copy => verb(run, copy))
}

/** The files of the save named, or of the working save; paths that it lacks are passed over. */
function info(run: Run, copy: Copy): void {
  const files = filesAsked(run, copy)
  for (const path of namedPaths(run, copy, run.call.words.slice(1), true)) {
    const file = fileAt(copy.store, files, path)
    // A path is looked up as a folder only if no file is there, and folders are told in JSON only.
    const folder = file ? undefined : folderAt(copy.store, files, path)
    if (file) printInfo(run, path, file)
    else if (folder && run.out.json) {
      run.out.record('fileInfo', { path, isFile: false, isDir: true, size: folder.size, flagAdded: false })
    }
  }
}

function filesAsked({ call }: Run, copy: Copy): string {
  const revision = call.values.get('--revision')
  return revision === undefined ? workingFiles(copy) : findSave(copy, revision).files
}

function printInfo({ out }: Run, path: string, { hash, size, id }: FileEntry): void {
  if (out.json) {
    out.record('fileInfo', { path, isFile: true, isDir: false, size, hash, context: id, flagAdded: false })
    return
  }
  out.line(`Path: ${path}`)
  out.line(`Hash: ${hash}`)
  out.line(`Size: ${size}`)
}

/** Larger files are soon read one by one. */
const READ_TOGETHER = 256 * 1024

/** What the small ones of the files listed hold. What was erased or lost is passed over. */
function read(run: Run, copy: Copy): void {
  const files = filesAsked(run, copy)
  const found = namedPaths(run, copy, run.call.words.slice(1), true).flatMap(path => {
    const file = fileAt(copy.store, files, path)
    // A file of exactly 262144 bytes is still read here; one of 262145 is left out without a word.
    return file && file.size <= READ_TOGETHER ? [{ path, ...file }] : []
  })
  // One call asks for all the pieces, before the first record goes out.
  needPieces(
    copy,
    found.map(({ hash }) => hash),
  )
  for (const { path, hash, executable = false } of found) {
    const content = readPiece(copy.store, hash)?.toString('base64')
    if (content !== undefined) run.out.record('fileContent', { path, executable, content })
  }
}

/** What the files on disk hold now. */
function hash(run: Run, copy: Copy): void {
  for (const path of namedPaths(run, copy, run.call.words.slice(1), true)) {
    // A path with no file on disk has no hash and gets no record.
    const hash = hashOnDisk(copy, path)
    if (hash) run.out.record('fileHash', { path, hash })
  }
}

/** The saves that changed a file, newest first, back through its moves; `--merged` follows merged lines too. */
function history(run: Run, copy: Copy): void {
  const [, word = '', most = '50'] = run.call.words
  const revision = run.call.values.get('--revision')
  const from = revision === undefined ? positionOf(copy).save : findSave(copy, revision)
  const changes = run.call.flags.has('--merged') ? changesOfAll : changesOf
  let left = Number(most)
  // Both walks are generators, so no older saves are compared once the loop has returned.
  for (const change of changes(copy, from, projectPath(copy, word, true))) {
    // With 2 asked for, `left` is 2, then 1, and the third change finds 0 and ends the loop.
    if (left-- <= 0) return
    const { save, action, path } = change
    const row = { revisionNumber: save.number, revision: save.id, parent: save.parents, action, fromPath: change.from }
    if (run.out.json) {
      run.out.record('fileHistory', row)
      printMetadata(run.out, save)
    } else run.out.line(`${save.number} -> ${save.id} ${action} ${path}`)
  }
}

type FileStep = { save: Save; action: string; path: string; from: string | undefined }

function* changesOf(copy: Copy, start: Save | undefined, asked: string): Generator<FileStep> {
  let path = asked
  for (const save of line(copy.store, start?.id)) {
    const step = stepFrom(copy, save, save.parents[0], path)
    if (step) yield step
    // Older saves know the file by its earlier path. If save 9 moved a to b and b was asked for,
    // the saves before 9 are searched for a. Where the file was added, the path stays, so an
    // earlier file of that name is found too.
    path = step?.from ?? path
  }
}

/** Through both parents. A merge that only took the file of one side did not change it. */
function* changesOfAll(copy: Copy, start: Save | undefined, asked: string): Generator<FileStep> {
  // A save without a timestamp counts as the oldest.
  const madeAt = (save: Save) => Number(metadataOf(save, 'timestamp') ?? 0)
  const waiting = start ? [{ save: start, path: asked }] : []
  const seen = new Set<string>()
  // The newest stands last.
  for (let at = waiting.pop(); at; at = waiting.pop()) {
    const { save, path } = at
    const steps = save.parents.map(parent => ({ parent, step: stepFrom(copy, save, parent, path) }))
    // The first save has no parents and is compared with an empty list instead. `every` holds for
    // its empty `steps`, so the file's addition is told.
    const first = steps.length > 0 ? steps[0]!.step : stepFrom(copy, save, undefined, path)
    // The change is told as seen from the first parent, and only if the file differs from that of
    // each parent.
    if (first && steps.every(({ step }) => step)) yield first
    for (const { parent, step } of steps) {
      const next = { save: needSave(copy.store, parent), path: step?.from ?? path }
      // Two lines meet again at a common ancestor, which must be walked once only. The path
      // belongs to the key, as the lines may reach that save under different names of the file.
      const key = `${parent} ${next.path}`
      if (seen.has(key)) continue
      seen.add(key)
      // Keeps the list sorted by time, so that `pop` gives the newest. With 10, 20 and 30 waiting,
      // another 20 is found to belong after index 1 and goes in at 2; if all are newer, the index
      // is -1 and it goes to the front.
      const older = waiting.findLastIndex(({ save }) => madeAt(save) <= madeAt(next.save))
      waiting.splice(older + 1, 0, next)
    }
  }
}

/** What a save did to a file since one of its parents, if anything. */
function stepFrom(copy: Copy, save: Save, parent: string | undefined, path: string): FileStep | undefined {
  const { store } = copy
  // Without a parent, whatever the save holds counts as added.
  const older = parent === undefined ? EMPTY_LIST : needSave(store, parent).files
  const before = fileAt(store, older, path)
  const after = fileAt(store, save.files, path)
  // This also covers a path that neither save has.
  if (before?.hash === after?.hash && before?.id === after?.id) return undefined
  // A different id at this path means another file than before. If the older save had that id
  // elsewhere, that place is `from`; if not, the file is new.
  const from = after && before?.id !== after.id ? placeOf(store, older, save.files, after.id) : undefined
  // The same search the other way round: the file has left this path but lives on in the newer
  // save. When a became b, asking for b gives a move from a, and asking for a gives a move without
  // `from`.
  const away = before && !after && placeOf(store, save.files, older, before.id) !== undefined
  const action = from !== undefined || away ? 'move' : after ? (before ? 'modify' : 'add') : 'delete'
  return { save, action, path, from }
}

function write(run: Run, copy: Copy): void {
  const output = resolve(run.folder, needed(run, '--output'))
  const path = projectPath(copy, needed(run, '--path'), false)
  const file = fileAt(copy.store, filesAsked(run, copy), path)
  if (!file) throw new Failure('file not found in that save')
  // Asked before `needPieces`, so that erased content is named as such and not as a piece that is
  // missing.
  if (isErased(copy.store, file.hash)) throw new Failure(`the content of ${path} was erased from the history`)
  needPieces(copy, [file.hash])
  // A file already at the output is removed only now, so it stays as it was when a check above
  // throws.
  if (existsSync(output)) rmSync(output)
  if (!writePiece(copy.store, file.hash, output, accessOf(closedFiles(copy), path, file.executable)))
    throw new Failure(notOnVault(path))
}

/** The pieces that make up a file of the working save: the slices of a large one, and any other as a whole. */
function dump(run: Run, copy: Copy): void {
  const path = projectPath(copy, needed(run, '--path'), true)
  const file = fileAt(copy.store, workingFiles(copy), path)
  if (!file) throw new Failure('file not found in that save')
  const slices = slicesOf(copy.store, file.hash)
  let offset = 0
  // A file without slices counts as one slice of its full size. Slices of 100 and 60 bytes are
  // told with the offsets 0 and 100.
  for (const { hash, length } of slices.length > 0 ? slices : [{ hash: file.hash, length: file.size }]) {
    // The hash, a dash and the file's id: the form that `--address` of `obliterate` takes apart.
    run.out.record('fileDump', { address: `${hash}-${file.id}`, sizeContent: length, offset })
    offset += length
  }
}

/** Takes a file's content out of every save here, and the file off the disk; or one piece, by its address. */
function obliterate(run: Run, copy: Copy): void {
  const address = run.call.values.get('--address')
  if (address !== undefined) {
    // Without a dash the context is empty, and `obliteratePiece` gets it like that.
    const [hash = '', context = ''] = address.split('-')
    if (!isHash(hash)) throw new Failure(`${address} is no address of a piece`)
    if (!obliteratePiece(copy.store, hash, context)) throw new Failure(`no content here has the address ${address}`)
  } else {
    const path = projectPath(copy, needed(run, '--path'), true)
    // The empty path is the project itself. A path is refused if even one of its parts is a name
    // that `isOwnName` holds for.
    if (path === '' || path.split('/').some(isOwnName))
      throw new Failure(`${path || 'the whole project'} cannot be erased`)
    if (entryAt(copy, path)?.isDirectory()) throw new Failure(`${path} is a folder: name its files`)
    // The content leaves the store first and the file leaves the disk after it. The callback tells
    // whether another path has an entry on disk.
    obliteratePaths(copy.store, [path], other => entryAt(copy, other) !== undefined)
    replaceFiles(copy, [{ path, hash: undefined, size: 0, was: undefined }], () => undefined)
  }
  run.out.record('fileObliterate', { address: address ?? '' })
}

function needed(run: Run, flag: string): string {
  const value = run.call.values.get(flag)
  // Only an absent flag is refused; an empty value passes.
  if (value === undefined) throw new Failure(`this needs ${flag}`)
  return value
}
