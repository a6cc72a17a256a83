import { atomically, type Store, sql } from './database.ts'
import { type Frame, frame, type PieceHead } from './frames.ts'
import type { Kept } from './packing.ts'
import { finishPiece, hasPiece, keepLaterPart, keptParts } from './pieces.ts'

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

/** Pieces as frames, each without the parts that the other side has already. */
export function* pieceFrames(store: Store, pieces: Iterable<[hash: string, there: number]>): Generator<Buffer> {
  for (const [hash, there] of pieces) yield* partFrames(store, hash, there)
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
    else if (part > there) yield partFrame(hash, part, false, kept)
    part++
  }
  if (first) yield partFrame(hash, 0, true, first)
}

/** Parts travel packed as they are kept. */
function partFrame(hash: string, part: number, last: boolean, { bytes, size }: Kept): Buffer {
  return frame({ kind: 'piece', hash, part, last, ...(size === null ? {} : { size }) }, bytes)
}

export function partIn(head: PieceHead, bytes: Buffer): Kept {
  return { bytes, size: head.size ?? null }
}

/** Keeps the content that another store sends, a few megabytes at a time; `seen` is told each frame. */
export async function takeParts(
  store: Store,
  frames: AsyncIterable<Frame>,
  seen?: (frame: Frame) => void,
): Promise<void> {
  let waiting: Frame[] = []
  let load = 0
  const keep = () => {
    // Thrown only once the rest is kept and the damaged parts are gone, or the next attempt would build on those.
    const damaged = atomically(store, () => waiting.filter(one => !takePart(store, one)))[0]
    if (damaged?.head.kind === 'piece') throw new Error(ARRIVED_DAMAGED + damaged.head.hash)
    waiting = []
    load = 0
  }
  for await (const one of frames) {
    waiting.push(one)
    load += one.bytes.length
    if (load > MOST_WAITING || waiting.length >= 2000) keep()
    seen?.(one)
  }
  keep()
}

const MOST_WAITING = 16 * 1024 * 1024

/** What a store says of content that is not what its hash says; the hash follows. */
export const ARRIVED_DAMAGED = 'content arrived damaged: '

/** The last part of a piece is kept only when the whole is what its hash says; otherwise false, and nothing of it stays. */
function takePart(store: Store, { head, bytes }: Frame): boolean {
  if (head.kind !== 'piece' || hasPiece(store, head.hash)) return true
  if (head.last) return finishPiece(store, head.hash, partIn(head, bytes))
  keepLaterPart(store, head.hash, head.part, partIn(head, bytes))
  return true
}
