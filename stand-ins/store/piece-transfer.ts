import { atomically, type Store, sql } from './database.ts'
import { type Frame, type FrameHead, frame, type SmallPiece } from './frames.ts'
import type { Kept } from './packing.ts'
import { finishCut, finishPiece, hasPiece, isInSlices, keepLaterPart, keptParts, smallPieces } from './pieces.ts'
import { keptSlice, lackingSlices, type Slice, sliceList, slicesIn, slicesOf, takeSlice } from './slices.ts'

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
    yield frame({ kind: 'erased', hash })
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
  yield all.length > 0 ? frame({ kind: 'cut', hash }, sliceList(all)) : frame({ kind: 'erased', hash })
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

/** Keeps the content that another store sends, some megabytes at a time; `seen` is told each frame, with the parts in it. */
export async function takeParts(
  store: Store,
  frames: AsyncIterable<Frame>,
  seen?: (frame: Frame, parts: Arrived[]) => void | Promise<void>,
): Promise<void> {
  let waiting: Arrived[] = []
  let slices: (Kept & { hash: string })[] = []
  let load = 0
  const keep = () => {
    // Thrown only once the rest is kept and the damaged parts are gone, or the next attempt would build on those.
    const damaged = atomically(store, () => {
      for (const slice of slices) takeSlice(store, slice.hash, slice)
      return waiting.filter(part => !takePart(store, part))
    })[0]
    if (damaged) throw new Error(ARRIVED_DAMAGED + damaged.hash)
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
    if (head.kind === 'cut' && !finishCut(store, head.hash, slicesIn(bytes)))
      throw new Error(ARRIVED_DAMAGED + head.hash)
    await seen?.(one, parts)
  }
  keep()
}

const MOST_WAITING = 16 * 1024 * 1024
/** Each transaction writes most of what finds the pieces anew, since that is in the order of their hashes. */
const MOST_PARTS = 20_000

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
