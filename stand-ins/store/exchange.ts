import { isHash, isId } from '../../src/base/ids.ts'
import { atomically, type Store, sql } from './database.ts'
import { isErased } from './erased.ts'
import {
  EMPTY_LIST,
  type FileList,
  hasList,
  keepList,
  listOf,
  listText,
  type Row,
  readList,
  rowsOf,
} from './file-lists.ts'
import { type Frame, type FrameHead, frame, type SmallPiece } from './frames.ts'
import { isOwnName } from './guarded-folders.ts'
import type { Kept } from './packing.ts'
import { finishCut, finishPiece, hasPiece, isInSlices, keepLaterPart, keptParts, smallPieces } from './pieces.ts'
import { getSave, keepSaveText, needSave, recordOf, type Save, savesBeyond, saveText } from './saves.ts'
import { keptSlice, lackingSlices, type Slice, sliceList, slicesIn, slicesOf, takeSlice } from './slices.ts'

/** The records that a store with the saves `have` lacks to hold `heads`: each after all that it names. */
export function* recordFrames(store: Store, heads: string[], have: string[]): Generator<Buffer> {
  const sent = new Set<string>([EMPTY_LIST])
  for (const save of newSaves(store, heads, have)) {
    const older = save.parents.map(id => needSave(store, id).files)
    yield* listFrames(store, save.files, older, sent)
    yield frame({ kind: 'save' }, saveText(store, save.id)!)
  }
}

export function newSaves(store: Store, heads: string[], have: string[]): Save[] {
  const known = have.filter(id => getSave(store, id))
  const seen = new Set<string>()
  const found: Save[] = []
  for (const head of heads) {
    for (const save of savesBeyond(store, head, known)) {
      if (!seen.has(save.id)) found.push(save)
      seen.add(save.id)
    }
  }
  return found
}

/** Lists that differ from those of the parents at the same place; what is below comes first. */
function* listFrames(store: Store, hash: string, older: string[], sent: Set<string>): Generator<Buffer> {
  if (sent.has(hash) || older.includes(hash)) return
  const parents = older.map(parent => readList(store, parent))
  for (const [name, folder] of readList(store, hash).folders) {
    const below = parents.flatMap(parent => parent.folders.get(name)?.list ?? [])
    yield* listFrames(store, folder.list, below, sent)
  }
  sent.add(hash)
  const [base] = older
  yield frame({ kind: 'list', ...(base === undefined ? {} : { base }) }, listText(store, hash))
}

/** Keeps the records that another store sends, in few transactions. Answers the saves among them. */
export async function takeRecords(store: Store, frames: AsyncIterable<Frame>): Promise<Save[]> {
  const saves: Save[] = []
  let waiting: Frame[] = []
  const keep = () => {
    atomically(store, () => {
      for (const { head, bytes } of waiting) {
        const save = takeRecord(store, head, bytes)
        if (save) saves.push(save)
      }
    })
    waiting = []
  }
  for await (const one of frames) if (waiting.push(one) >= 1000) keep()
  keep()
  return saves
}

/**
 * Keeps a record that came from another store, once all that it names is here. Only what this store would have written
 * itself is taken: its texts are printed as they stand, and its names become paths.
 */
export function takeRecord(store: Store, head: FrameHead, bytes: Buffer): Save | undefined {
  const text = bytes.toString()
  if (head.kind !== 'list') {
    checkSave(store, text)
    return keepSaveText(store, text)
  }
  const list = listOf(JSON.parse(text) as Row[])
  checkList(store, list)
  if (JSON.stringify(rowsOf(list)) !== text) throw new Error('a file list is written in no way that this store writes')
  keepList(store, list, head.base)
  return undefined
}

function checkList(store: Store, { files, folders }: FileList): void {
  for (const [name, { hash, id, size }] of files) {
    checkName(name)
    if (!isHash(hash) || !isId(id) || !Number.isSafeInteger(size) || size < 0 || folders.has(name))
      throw new Error(`a save describes ${JSON.stringify(name)} in no way that can be read`)
  }
  for (const [name, folder] of folders) {
    checkName(name)
    if (!hasList(store, folder.list)) throw new Error('a file list is missing')
  }
}

function checkSave(store: Store, text: string): void {
  const record = JSON.parse(text) as Omit<Save, 'id'>
  const { number, parents, branch, files, links, metadata } = record
  const isPair = ([key, value]: [unknown, unknown]) => typeof key === 'string' && /string|number/.test(typeof value)
  if (recordOf(record) !== text || parents.length > 2 || !isId(branch) || !metadata.every(isPair))
    throw new Error('a save is written in no way that this store writes')
  const older = parents.map(id => needSave(store, id))
  if (number !== (older[0]?.number ?? 0) + 1) throw new Error('a save has a number that is not its own')
  if (!hasList(store, files)) throw new Error('the file list of a save is missing')
  for (const { path, project, source, branch, pin = '' } of links) {
    for (const name of path.split('/')) checkName(name)
    const isLink = isId(project) && [source, branch, pin].every(text => typeof text === 'string')
    if (!isLink) throw new Error(`a save links ${path} to no project`)
  }
}

/** A name that a save may write: it leads nowhere else, and never into the engine's own folders. */
function checkName(name: string): void {
  const isPlain = name !== '' && name !== '.' && name !== '..' && !/[/\0]/.test(name) && !isOwnName(name)
  if (!isPlain) throw new Error(`a save names ${JSON.stringify(name)}, which no file may be called`)
}

/**
 * The parts of a piece that a store still lacks: undefined when it is whole, else how many parts after the first are
 * there from an attempt that broke off.
 */
export function missingParts(store: Store, hash: string): number | undefined {
  const rows = sql<{ part: number }>(store, 'select part from piece where hash = ? order by part').all(hash)
  if (rows[0]?.part === 0) return undefined
  let parts = 0
  while (rows[parts]?.part === parts + 1) parts++
  return parts
}

/** Those of these pieces that are not whole here, each with the parts that are. */
export function missingPieces(store: Store, hashes: string[]): [hash: string, there: number][] {
  // A new copy has none at all.
  if (!sql(store, 'select 1 from piece limit 1').get()) return hashes.map(hash => [hash, 0])
  return hashes.flatMap((hash): [string, number][] => {
    const parts = missingParts(store, hash)
    return parts === undefined ? [] : [[hash, parts]]
  })
}

/** So many small pieces share a frame: in a project of many small files, frames of their own cost more than the files. */
const MOST_TOGETHER = 400

/**
 * Pieces as frames, each without the parts that the other side has already. One that knows slices is told of large content
 * only what it consists of, and asks for those that it lacks.
 */
export function* pieceFrames(
  store: Store,
  pieces: [hash: string, there: number][],
  knowsSlices: boolean,
): Generator<Buffer> {
  for (let at = 0; at < pieces.length; at += MOST_TOGETHER) {
    const some = pieces.slice(at, at + MOST_TOGETHER)
    const small = smallPieces(
      store,
      some.map(([hash]) => hash),
    )
    if (small.length > 0) {
      const of = small.map(({ hash, bytes, size }): SmallPiece => [hash, bytes.length, size])
      yield frame({ kind: 'pieces', of }, Buffer.concat(small.map(({ bytes }) => bytes)))
    }
    const sent = new Set(small.map(({ hash }) => hash))
    for (const [hash, there] of some) {
      if (sent.has(hash)) continue
      if (knowsSlices && isInSlices(store, hash)) yield slicesFrame(hash, slicesOf(store, hash))
      else yield* partFrames(store, hash, there)
    }
  }
}

/** A piece as frames, without the `there` parts after the first; it ends with its first part, which makes it whole. */
export function* partFrames(store: Store, hash: string, there: number): Generator<Buffer> {
  if (!hasPiece(store, hash)) {
    yield goneFrame(store, hash)
    return
  }
  let part = 0
  let first: Kept | undefined
  for (const kept of keptParts(store, hash)) {
    if (part === 0) first = kept
    else if (part > there) yield keptFrame({ kind: 'piece', hash, part, last: false }, kept)
    part++
  }
  if (first) yield keptFrame({ kind: 'piece', hash, part: 0, last: true }, first)
}

function goneFrame(store: Store, hash: string): Buffer {
  return frame({ kind: isErased(store, hash) ? 'erased' : 'lost', hash })
}

/** Parts and slices travel packed as they are kept. */
function keptFrame(head: Extract<FrameHead, { size?: number }>, { bytes, size }: Kept): Buffer {
  return frame({ ...head, ...(size !== null && { size }) }, bytes)
}

export function slicesFrame(hash: string, slices: Slice[]): Buffer {
  return frame({ kind: 'slices', hash }, sliceList(slices))
}

/** Of the content that these frames name, the slices that are not here; those that several have stand with the first. */
export async function slicesToCome(
  store: Store,
  frames: AsyncIterable<Frame> | Frame[],
): Promise<Map<string, Slice[]>> {
  const wanted = new Map<string, Slice[]>()
  const named = new Set<string>()
  for await (const { head, bytes } of frames) {
    if (head.kind !== 'slices') continue
    const lacking = lackingSlices(store, slicesIn(bytes)).filter(({ hash }) => !named.has(hash))
    for (const { hash } of lacking) named.add(hash)
    wanted.set(head.hash, lacking)
  }
  return wanted
}

/** Content as frames of which the other side lacks only these slices. */
export function* sliceFrames(store: Store, hash: string, lacking: Slice[]): Generator<Buffer> {
  for (const slice of lacking) {
    const kept = keptSlice(store, slice.hash)
    if (kept) yield keptFrame({ kind: 'slice', hash: slice.hash }, kept)
  }
  const all = slicesOf(store, hash)
  yield all.length > 0 ? frame({ kind: 'cut', hash }, sliceList(all)) : goneFrame(store, hash)
}

/** A part of a piece that has arrived; with the `last` one the piece is whole. */
export type Arrived = Kept & { hash: string; part: number; last: boolean }

export function partsIn({ head, bytes }: Frame): Arrived[] {
  if (head.kind === 'piece') return [{ ...head, bytes, size: head.size ?? null }]
  if (head.kind !== 'pieces') return []
  let start = 0
  return head.of.map(([hash, length, size]) => {
    start += length
    return { hash, part: 0, last: true, bytes: bytes.subarray(start - length, start), size }
  })
}

/**
 * Keeps the content that another store sends, some megabytes at a time; `seen` is told each frame, with the parts in it.
 * Answers what arrived damaged: nothing of that stays, or the next attempt would build on it.
 */
export async function takeParts(
  store: Store,
  frames: AsyncIterable<Frame>,
  seen?: (frame: Frame, parts: Arrived[]) => void | Promise<void>,
): Promise<string[]> {
  const damaged: string[] = []
  let waiting: Arrived[] = []
  let slices: (Kept & { hash: string })[] = []
  let load = 0
  const keep = () => {
    atomically(store, () => {
      for (const slice of slices) takeSlice(store, slice.hash, slice)
      for (const part of waiting) if (!takePart(store, part)) damaged.push(part.hash)
    })
    waiting = []
    slices = []
    load = 0
  }
  for await (const one of frames) {
    const parts = partsIn(one)
    waiting.push(...parts)
    const { head, bytes } = one
    if (head.kind === 'slice') slices.push({ hash: head.hash, bytes, size: head.size ?? null })
    load += bytes.length
    if (load > MOST_WAITING || waiting.length >= MOST_PARTS || head.kind === 'cut') keep()
    if (head.kind === 'cut' && !finishCut(store, head.hash, slicesIn(bytes))) damaged.push(head.hash)
    await seen?.(one, parts)
  }
  keep()
  return damaged
}

const MOST_WAITING = 16 * 1024 * 1024
/** Each transaction writes most of what finds the pieces anew, since that is in the order of their hashes. */
const MOST_PARTS = 20_000

/** What a vault says that lacks file lists of saves which it has. */
export const HISTORY_DAMAGED = 'a part of this history is damaged, until somebody who has it pushes'

/** What a store says of content that is not what its hash says; the hash follows. */
export const ARRIVED_DAMAGED = 'content arrived damaged: '

/** The last part of a piece is kept only when the whole is what its hash says; otherwise false, and nothing of it stays. */
function takePart(store: Store, arrived: Arrived): boolean {
  const { hash, part, last } = arrived
  if (hasPiece(store, hash)) return true
  if (last) return finishPiece(store, hash, arrived)
  keepLaterPart(store, hash, part, arrived)
  return true
}
