import {
  closeSync,
  constants,
  copyFileSync,
  openSync,
  readFileSync,
  readSync,
  rmSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { atomically, type Store, sql } from './database.ts'
import { hashOf, openHash } from './hashes.ts'
import { type Kept, pack, unpack } from './packing.ts'

/**
 * The content of files, each once, under the SHA-256 of its bytes. Content is kept in parts, so that no file has to fit
 * in memory. Part 0 is written last: content is there when its part 0 is.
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
  const measured = measureFile(path, size)
  if (hasPiece(store, measured.hash) || keepLarge(store, measured.hash, partsOfFile(path))) return measured
  const still = dropStill(store)
  try {
    copyFileSync(path, still, constants.COPYFILE_FICLONE)
    return keepFile(store, still, size)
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
  if (bytes.length <= PART_BYTES) keepPart(store, hash, 0, bytes)
  else keepLarge(store, hash, cut(bytes))
  return hash
}

/** Takes content that arrives in parts of `PART_BYTES`; answers false, and keeps nothing, when it is not what `hash` says. */
function keepLarge(store: Store, hash: string, parts: Iterable<Buffer>): boolean {
  const digest = openHash()
  let first: Buffer | undefined
  let part = 0
  for (const bytes of parts) {
    digest.update(bytes)
    if (part === 0) first = Buffer.from(bytes)
    else keepPart(store, hash, part, bytes)
    part++
  }
  if (digest.digest('hex') === hash) {
    keepPart(store, hash, 0, first ?? Buffer.alloc(0))
    return true
  }
  if (!hasPiece(store, hash)) dropPiece(store, hash)
  return false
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
  dropPiece(store, hash)
  return false
}

function isWhole(store: Store, hash: string, first: Kept): boolean {
  try {
    const bytes = unpack(first, PART_BYTES)
    if (bytes.length < PART_BYTES && hashOf(bytes) === hash) return true
    const digest = openHash().update(bytes)
    for (let part = 1; ; part++) {
      const later = partOf(store, hash, part)
      if (!later) return digest.digest('hex') === hash
      digest.update(later)
    }
  } catch {
    // What is packed in no way that this store packs is damaged.
    return false
  }
}

function keepPart(store: Store, hash: string, part: number, bytes: Buffer): void {
  putPart(store, hash, part, pack(bytes))
}

function putPart(store: Store, hash: string, part: number, { bytes, size }: Kept): void {
  sql(store, 'insert or replace into piece (hash, part, bytes, size) values (?, ?, ?, ?)').run(hash, part, bytes, size)
}

export function dropPiece(store: Store, hash: string): void {
  sql(store, 'delete from piece where hash = ?').run(hash)
}

/** All bytes of a piece, or those from `start` up to `end`; undefined when it is not here. */
export function readPiece(store: Store, hash: string, start = 0, end = Number.POSITIVE_INFINITY): Buffer | undefined {
  if (!hasPiece(store, hash)) return undefined
  const found: Buffer[] = []
  let at = Math.floor(start / PART_BYTES)
  for (; at * PART_BYTES < end; at++) {
    const bytes = partOf(store, hash, at)
    if (!bytes) break
    const from = Math.max(0, start - at * PART_BYTES)
    const to = Math.min(bytes.length, end - at * PART_BYTES)
    if (to > from) found.push(bytes.subarray(from, to))
    if (bytes.length < PART_BYTES) break
  }
  return found.length === 1 ? found[0] : Buffer.concat(found)
}

/** The parts of a piece one after the other; nothing when it is not here. */
function* partsOfPiece(store: Store, hash: string): Generator<Buffer> {
  for (let part = 0; ; part++) {
    const bytes = partOf(store, hash, part)
    if (!bytes) return
    yield bytes
    if (bytes.length < PART_BYTES) return
  }
}

/** The same as they are kept, and as they travel. */
export function* keptParts(store: Store, hash: string): Generator<Kept> {
  for (let part = 0; ; part++) {
    const kept = keptPart(store, hash, part)
    if (!kept) return
    yield kept
    if ((kept.size ?? kept.bytes.length) < PART_BYTES) return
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

function partOf(store: Store, hash: string, part: number): Buffer | undefined {
  const kept = keptPart(store, hash, part)
  if (!kept) return undefined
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
  const first = partOf(store, hash, 0)
  if (!first) return false
  if (first.length < PART_BYTES) {
    if (hashOf(first) !== hash) throw new PieceDamaged(hash)
    writeFileSync(path, first, { flag: 'wx', mode })
    return true
  }
  const file = openSync(path, 'wx', mode)
  const digest = openHash()
  try {
    for (const bytes of partsOfPiece(store, hash)) {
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
    const bytes = Buffer.allocUnsafe(PART_BYTES)
    for (;;) {
      let filled = 0
      while (filled < bytes.length) {
        const read = readSync(file, bytes, filled, bytes.length - filled, null)
        if (read === 0) break
        filled += read
      }
      if (filled > 0) yield bytes.subarray(0, filled)
      if (filled < bytes.length) return
    }
  } finally {
    closeSync(file)
  }
}

function* cut(bytes: Buffer): Generator<Buffer> {
  for (let at = 0; at < bytes.length; at += PART_BYTES) yield bytes.subarray(at, at + PART_BYTES)
}
