import {
  closeSync,
  constants,
  copyFileSync,
  openSync,
  readFileSync,
  readSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { atomically, type Store, sql } from './database.ts'
import { isFresh } from './fresh.ts'
import { hashOf, openHash } from './hashes.ts'
import { type Kept, pack, unpack } from './packing.ts'
import {
  bytesOf,
  dropCuts,
  endOfSlice,
  isCutWhole,
  keepCut,
  keepSlices,
  MOST_SLICE_BYTES,
  readSlice,
  type Slice,
  slicesOf,
} from './slices.ts'

/**
 * The content of files, each once, under the SHA-256 of its bytes. Content is there when its part 0 is. Of what is longer
 * than a part, that one is empty, and the bytes are kept in slices; earlier versions kept and sent them in further parts.
 */
const PART_BYTES = 4 * 1024 * 1024

export function hasPiece(store: Store, hash: string): boolean {
  return sql(store, 'select 1 from piece where hash = ? and part = 0').get(hash) !== undefined
}

/** How long the content of a piece is; undefined when it is not here. */
export function pieceSize(store: Store, hash: string): number | undefined {
  const whole = 'select sum(coalesce(size, length(bytes))) as bytes from piece where hash = ? having min(part) = 0'
  return sql<{ bytes: number }>(store, whole).get(hash)?.bytes
}

/** How many bytes of these pieces are here. */
export function sizeOfPieces(store: Store, hashes: string[]): number {
  const all = `select total(coalesce(size, length(bytes))) as bytes from json_each(?) join piece on hash = value`
  return sql<{ bytes: number }>(store, all).get(JSON.stringify(hashes))!.bytes
}

/** The hash and the size of a file on disk, read without keeping it. */
export function measureFile(path: string, size: number): { hash: string; size: number } {
  if (size <= PART_BYTES) {
    const bytes = readFileSync(path)
    return { hash: hashOf(bytes), size: bytes.length }
  }
  const digest = openHash()
  let read = 0
  for (const part of partsOfFile(path)) {
    digest.update(part)
    read += part.length
  }
  return { hash: digest.digest('hex'), size: read }
}

/** Keeps the bytes of a file on disk. One that is written to while it is read is kept as it was at one moment. */
export function keepFile(store: Store, path: string, size: number): { hash: string; size: number } {
  if (size <= PART_BYTES) {
    const bytes = readFileSync(path)
    return { hash: keepBytes(store, bytes), size: bytes.length }
  }
  const start = Date.now()
  const before = statSync(path)
  if (before.size <= PART_BYTES) return keepFile(store, path, before.size)
  const read = keepSlices(store, slicesOfFile(path))
  const { mtimeMs, ctimeMs } = statSync(path)
  const isStill = mtimeMs === before.mtimeMs && ctimeMs === before.ctimeMs && !isFresh(before, start)
  if (isStill && noteLarge(store, read)) return read
  const still = dropStill(store)
  try {
    copyFileSync(path, still, constants.COPYFILE_FICLONE)
    const { size } = statSync(still)
    return size > PART_BYTES ? keepLarge(store, () => slicesOfFile(still)) : keepFile(store, still, size)
  } finally {
    dropStill(store)
  }
}

/** The place for a file as it was at one moment, without what a killed run may have left there. */
function dropStill(store: Store): string {
  const still = `${store.file}.still`
  rmSync(still, { force: true })
  return still
}

/**
 * Keeps many files as they are read, small ones together: other writers wait for moments only, however long it takes.
 * `end` keeps the last of them.
 */
export function openIntake(store: Store): { keep: typeof measureFile; end(): void } {
  dropStill(store)
  const waiting = new Map<string, Kept>()
  let load = 0
  const end = () => {
    atomically(store, () => {
      for (const [hash, part] of waiting) putPart(store, hash, 0, part)
    })
    waiting.clear()
    load = 0
  }
  return {
    end,
    keep(path, size) {
      const bytes = size <= PART_BYTES ? readFileSync(path) : undefined
      if (!bytes || bytes.length > PART_BYTES) return keepFile(store, path, bytes?.length ?? size)
      const hash = hashOf(bytes)
      if (!waiting.has(hash) && !hasPiece(store, hash)) {
        const part = pack(bytes)
        waiting.set(hash, part)
        load += part.bytes.length
      }
      if (load > MOST_WAITING || waiting.size > 5000) end()
      return { hash, size: bytes.length }
    },
  }
}

const MOST_WAITING = 16 * 1024 * 1024

export function keepBytes(store: Store, bytes: Buffer): string {
  const hash = hashOf(bytes)
  if (hasPiece(store, hash)) return hash
  if (bytes.length <= PART_BYTES) putPart(store, hash, 0, pack(bytes))
  else keepLarge(store, () => slicesOfBytes(bytes))
  return hash
}

function keepLarge(store: Store, read: () => Iterable<Buffer>): { hash: string; size: number } {
  for (;;) {
    const kept = keepSlices(store, read())
    if (noteLarge(store, kept)) return kept
  }
}

/** Makes content whole whose slices were kept; false when a run that erased others took some of them meanwhile. */
function noteLarge(store: Store, { hash, size, slices }: { hash: string; size: number; slices: Slice[] }): boolean {
  return atomically(store, () => {
    if (hasPiece(store, hash)) return true
    if (!keepCut(store, hash, slices)) return false
    // What arrived of it in parts, before an update, is not needed any more.
    forgetPiece(store, hash)
    putPart(store, hash, 0, { bytes: Buffer.alloc(0), size })
    return true
  })
}

/** Makes content whole whose slices have arrived, when they are what its hash says. */
export function finishCut(store: Store, hash: string, slices: Slice[]): boolean {
  if (hasPiece(store, hash)) return true
  const size = bytesOf(slices)
  return size > PART_BYTES && isCutWhole(store, hash, slices) && noteLarge(store, { hash, size, slices })
}

/** Keeps a part of a piece that is still arriving. */
export function keepLaterPart(store: Store, hash: string, part: number, arrived: Kept): void {
  if (part > 0) putPart(store, hash, part, arrived)
}

/** Makes an arriving piece whole with its first part, when all of it is what the hash says. */
export function finishPiece(store: Store, hash: string, first: Kept): boolean {
  if (isWhole(store, hash, first)) {
    putPart(store, hash, 0, first)
    return true
  }
  forgetPiece(store, hash)
  return false
}

function isWhole(store: Store, hash: string, first: Kept): boolean {
  try {
    const bytes = unpack(first, PART_BYTES)
    if (bytes.length < PART_BYTES && hashOf(bytes) === hash) return true
    const digest = openHash().update(bytes)
    for (let part = 1; ; part++) {
      const later = keptPart(store, hash, part)
      if (!later) return digest.digest('hex') === hash
      digest.update(unpack(later, PART_BYTES))
    }
  } catch {
    // What is packed in no way that this store packs is damaged.
    return false
  }
}

/** Drops content that is no longer what its hash says; of what is cut, the damaged slices alone. */
export function dropDamagedPiece(store: Store, hash: string): void {
  const first = keptPart(store, hash, 0)
  if (!first) return
  const isThere = isInSlices(store, hash) ? isCutWhole(store, hash, slicesOf(store, hash)) : isWhole(store, hash, first)
  if (!isThere) forgetPiece(store, hash)
}

function putPart(store: Store, hash: string, part: number, { bytes, size }: Kept): void {
  sql(store, 'insert or replace into piece (hash, part, bytes, size) values (?, ?, ?, ?)').run(hash, part, bytes, size)
}

/** Forgets that content is here; its slices stay. */
export function forgetPiece(store: Store, hash: string): void {
  sql(store, 'delete from piece where hash = ?').run(hash)
}

/** Drops content; of what is cut, the slices that no other content has. */
export function dropPieces(store: Store, hashes: string[]): void {
  for (const hash of hashes) forgetPiece(store, hash)
  dropCuts(store, hashes)
}

/** All bytes of a piece, or those from `start` up to `end`; undefined when it is not here. */
export function readPiece(store: Store, hash: string, start = 0, end = Number.POSITIVE_INFINITY): Buffer | undefined {
  if (!hasPiece(store, hash)) return undefined
  const found: Buffer[] = []
  for (const [at, bytes, name] of bytesOfPiece(store, hash, start, end)) {
    if (name !== undefined && hashOf(bytes) !== name) throw new PieceDamaged(hash)
    const part = bytes.subarray(Math.max(0, start - at), Math.max(0, end - at))
    if (part.length > 0) found.push(part)
  }
  return found.length === 1 ? found[0] : Buffer.concat(found)
}

/** The bytes of a piece as they are kept, those that touch on a range: where they begin, and the hash that they must have. */
function bytesOfPiece(store: Store, hash: string, start = 0, end = Number.POSITIVE_INFINITY): Iterable<Placed> {
  return (isInSlices(store, hash) ? bytesInSlices : bytesInParts)(store, hash, start, end)
}

type Placed = [at: number, bytes: Buffer, name?: string]

function* bytesInSlices(store: Store, hash: string, start: number, end: number): Generator<Placed> {
  let at = 0
  for (const slice of slicesOf(store, hash)) {
    if (at >= end) return
    if (at + slice.length > start) {
      const bytes = readSlice(store, slice)
      if (!bytes) throw new PieceDamaged(hash)
      yield [at, bytes, slice.hash]
    }
    at += slice.length
  }
}

function* bytesInParts(store: Store, hash: string, start: number, end: number): Generator<Placed> {
  for (let part = Math.floor(start / PART_BYTES); part * PART_BYTES < end; part++) {
    const kept = keptPart(store, hash, part)
    if (!kept) return
    const isAll = isOnePart(kept)
    yield [part * PART_BYTES, unpackPart(hash, kept), part === 0 && isAll ? hash : undefined]
    if (isAll) return
  }
}

/** Whether content is kept in slices: its first part is empty then, and tells how long all of it is. */
export function isInSlices(store: Store, hash: string): boolean {
  return (keptPart(store, hash, 0)?.size ?? 0) > PART_BYTES
}

/** Content in parts, as they travel. */
export function* keptParts(store: Store, hash: string): Generator<Kept> {
  const isCut = isInSlices(store, hash)
  for (let part = 0; ; part++) {
    const start = part * PART_BYTES
    const kept = isCut ? pack(readPiece(store, hash, start, start + PART_BYTES)!) : keptPart(store, hash, part)
    if (!kept) return
    yield kept
    if (isOnePart(kept)) return
  }
}

const SMALL_BYTES = 32 * 1024

/** Those of these pieces that are small enough to be read all at once. */
export function smallPieces(store: Store, hashes: string[]): (Kept & { hash: string })[] {
  const small = `select hash, bytes, size from json_each(?) cross join piece on hash = value and part = 0
    where length(bytes) <= ${SMALL_BYTES} and coalesce(size, 0) < ${PART_BYTES}`
  return sql<Kept & { hash: string }>(store, small).all(JSON.stringify(hashes))
}

/** Whether the first part of a piece is all of it. */
export function isOnePart({ bytes, size }: Kept): boolean {
  return (size ?? bytes.length) < PART_BYTES
}

function unpackPart(hash: string, kept: Kept): Buffer {
  try {
    return unpack(kept, PART_BYTES)
  } catch {
    throw new PieceDamaged(hash)
  }
}

function keptPart(store: Store, hash: string, part: number): Kept | undefined {
  return sql<Kept>(store, 'select bytes, size from piece where hash = ? and part = ?').get(hash, part)
}

/** Content that the disk has damaged: it is no longer what its hash says. */
export class PieceDamaged extends Error {
  constructor(readonly hash: string) {
    super(`content is damaged: ${hash}`)
  }
}

/** Writes a piece into a new file; answers false when it is not here. */
export function writePiece(store: Store, hash: string, path: string, mode = 0o666): boolean {
  const first = keptPart(store, hash, 0)
  if (!first) return false
  if (isOnePart(first)) {
    const bytes = unpackPart(hash, first)
    if (hashOf(bytes) !== hash) throw new PieceDamaged(hash)
    writeFileSync(path, bytes, { flag: 'wx', mode })
    return true
  }
  const file = openSync(path, 'wx', mode)
  const digest = openHash()
  try {
    for (const [, bytes] of bytesOfPiece(store, hash)) {
      digest.update(bytes)
      for (let at = 0; at < bytes.length; ) at += writeSync(file, bytes, at)
    }
  } finally {
    closeSync(file)
  }
  if (digest.digest('hex') === hash) return true
  rmSync(path)
  throw new PieceDamaged(hash)
}

function* partsOfFile(path: string): Generator<Buffer> {
  const file = openSync(path, 'r')
  try {
    const room = Buffer.allocUnsafe(PART_BYTES)
    for (let filled = PART_BYTES; filled === PART_BYTES; ) {
      filled = fill(file, room, 0)
      if (filled > 0) yield room.subarray(0, filled)
    }
  } finally {
    closeSync(file)
  }
}

/** The same in slices; each counts until the next one is asked for. */
function* slicesOfFile(path: string): Generator<Buffer> {
  const file = openSync(path, 'r')
  try {
    const room = Buffer.allocUnsafe(PART_BYTES + MOST_SLICE_BYTES)
    for (let rest = 0, isEnd = false; !isEnd; ) {
      const bytes = room.subarray(0, fill(file, room, rest))
      isEnd = bytes.length < room.length
      let start = 0
      while (start < bytes.length - (isEnd ? 0 : MOST_SLICE_BYTES)) {
        const end = endOfSlice(bytes, start)
        yield bytes.subarray(start, end)
        start = end
      }
      rest = room.copy(room, 0, start, bytes.length)
    }
  } finally {
    closeSync(file)
  }
}

/** Reads on into a buffer that holds so much, until it is full or the file ends. Answers how much it holds then. */
function fill(file: number, room: Buffer, filled: number): number {
  const read = filled < room.length ? readSync(file, room, filled, room.length - filled, null) : 0
  return read === 0 ? filled : fill(file, room, filled + read)
}

function* slicesOfBytes(bytes: Buffer): Generator<Buffer> {
  for (let start = 0, end = 0; start < bytes.length; start = end) {
    end = endOfSlice(bytes, start)
    yield bytes.subarray(start, end)
  }
}
