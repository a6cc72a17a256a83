import { type Store, sql } from './database.ts'
import { hashOf, openHash } from './hashes.ts'
import { type Kept, pack, unpack } from './packing.ts'

/**
 * Large content is kept in slices, each once under the SHA-256 of its own bytes, and `cut` tells which of them it consists
 * of: two versions of a file share all that lies between their changes.
 */
export type Slice = { hash: string; length: number }

/** Slices as `cut` names them and as their names travel: 32 bytes of hash and 4 of length each. */
const ROW_BYTES = 36

export function sliceList(slices: Slice[]): Buffer {
  const list = Buffer.alloc(slices.length * ROW_BYTES)
  for (const [at, { hash, length }] of slices.entries()) {
    list.write(hash, at * ROW_BYTES, 'hex')
    list.writeUInt32LE(length, at * ROW_BYTES + 32)
  }
  return list
}

export function slicesIn(list: Buffer): Slice[] {
  return Array.from({ length: Math.floor(list.length / ROW_BYTES) }, (_, row) => {
    const at = row * ROW_BYTES
    return { hash: list.toString('hex', at, at + 32), length: list.readUInt32LE(at + 32) }
  })
}

export function bytesOf(slices: Slice[]): number {
  return slices.reduce((sum, { length }) => sum + length, 0)
}

/** The slices that content consists of, in their order; none for content that is kept whole. */
export function slicesOf(store: Store, hash: string): Slice[] {
  const row = sql<{ slices: Buffer }>(store, 'select slices from cut where hash = ?').get(hash)
  return row ? slicesIn(row.slices) : []
}

/** Those of these slices that are not here. */
export function lackingSlices(store: Store, slices: Slice[]): Slice[] {
  const isHere = sql(store, 'select 1 from slice where hash = ?')
  return slices.filter(({ hash }) => !isHere.get(hash))
}

/** Keeps the slices of content as they come. Answers what it is as a whole: `keepCut` then notes it. */
export function keepSlices(store: Store, parts: Iterable<Buffer>): { hash: string; size: number; slices: Slice[] } {
  const whole = openHash()
  const slices: Slice[] = []
  let size = 0
  for (const bytes of parts) {
    whole.update(bytes)
    const slice = { hash: hashOf(bytes), length: bytes.length }
    if (lackingSlices(store, [slice]).length > 0) putSlice(store, slice.hash, pack(bytes))
    slices.push(slice)
    size += bytes.length
  }
  return { hash: whole.digest('hex'), size, slices }
}

/** Notes what content consists of; false when a slice is gone, as another run has erased what it was of. */
export function keepCut(store: Store, hash: string, slices: Slice[]): boolean {
  if (lackingSlices(store, slices).length > 0) return false
  sql(store, 'insert or replace into cut values (?, ?)').run(hash, sliceList(slices))
  return true
}

/** Keeps a slice that has arrived, unless it is not what its hash says. */
export function takeSlice(store: Store, hash: string, arrived: Kept): void {
  const bytes = unpacked(arrived)
  if (bytes && hashOf(bytes) === hash) putSlice(store, hash, arrived)
}

function putSlice(store: Store, hash: string, { bytes, size }: Kept): void {
  sql(store, 'insert or ignore into slice (hash, bytes, size) values (?, ?, ?)').run(hash, bytes, size)
}

export function keptSlice(store: Store, hash: string): Kept | undefined {
  return sql<Kept>(store, 'select bytes, size from slice where hash = ?').get(hash)
}

/** The bytes of a slice; undefined when it is not here, or the disk has damaged it so that it can't be unpacked. */
export function readSlice(store: Store, { hash, length }: Slice): Buffer | undefined {
  const bytes = unpacked(keptSlice(store, hash))
  return bytes?.length === length ? bytes : undefined
}

function unpacked(kept: Kept | undefined): Buffer | undefined {
  try {
    return kept && unpack(kept, MOST_SLICE_BYTES)
  } catch {
    return undefined
  }
}

/** Whether these slices are the content of this hash. Damaged ones go, so that they are brought or read anew. */
export function isCutWhole(store: Store, hash: string, slices: Slice[]): boolean {
  const whole = openHash()
  const isHere = slices.every(slice => {
    const bytes = readSlice(store, slice)
    if (bytes) whole.update(bytes)
    return bytes !== undefined
  })
  if (isHere && whole.digest('hex') === hash) return true
  dropDamaged(store, slices)
  return false
}

export function dropDamaged(store: Store, slices: Slice[]): void {
  for (const slice of slices) {
    const bytes = readSlice(store, slice)
    if (!bytes || hashOf(bytes) !== slice.hash) sql(store, 'delete from slice where hash = ?').run(slice.hash)
  }
}

/** Forgets what this content consists of, and drops the slices that no other has. */
export function dropCuts(store: Store, hashes: string[]): void {
  const lone = new Set<string>()
  for (const hash of hashes) {
    for (const slice of slicesOf(store, hash)) lone.add(slice.hash)
    sql(store, 'delete from cut where hash = ?').run(hash)
  }
  if (lone.size === 0) return
  for (const row of sql<{ slices: Buffer }>(store, 'select slices from cut').iterate())
    for (const { hash } of slicesIn(row.slices)) lone.delete(hash)
  for (const hash of lone) sql(store, 'delete from slice where hash = ?').run(hash)
}

/**
 * Where large content is cut into slices. The bytes themselves say so, by the last 32 before a cut: what is put in or taken
 * out changes the slice that it lies in, and moves no cut after it.
 */
const LEAST_BYTES = 192 * 1024
export const MOST_SLICE_BYTES = 1024 * 1024
/** A slice ends where this many of the sum's 32 bits are zero: after 64 KB more than the least, on average. */
const ZERO_BITS = 16

/** A number for each byte. With others every large file would be kept whole once more, here and on the vault. */
const GEAR = Int32Array.from({ length: 256 }, (_, byte) => {
  let mixed = Math.imul(byte + 1, 0x9e3779b1)
  mixed = Math.imul(mixed ^ (mixed >>> 15), 0x85ebca6b)
  mixed = Math.imul(mixed ^ (mixed >>> 13), 0xc2b2ae35)
  return mixed ^ (mixed >>> 16)
})

/** Where the slice ends that begins at `start`. `bytes` holds the longest slice there may be, or all that is left. */
export function endOfSlice(bytes: Uint8Array, start: number): number {
  const last = Math.min(bytes.length, start + MOST_SLICE_BYTES)
  let sum = 0
  for (let at = start + LEAST_BYTES; at < last; ) {
    sum = ((sum << 1) + GEAR[bytes[at++]!]!) | 0
    if (sum >>> (32 - ZERO_BITS) === 0) return at
  }
  return last
}
