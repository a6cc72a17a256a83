import { type Store, sql } from './database.ts'
import { type Frame, frame } from './frames.ts'
import { finishPiece, hasPiece, keepLaterPart, partsOfPiece } from './pieces.ts'

/**
 * The parts of a piece that a store still lacks: undefined when it is whole, else how many parts after the first are
 * there from an attempt that broke off.
 */
export function missingParts(store: Store, hash: string): number | undefined {
  if (hasPiece(store, hash)) return undefined
  const rows = sql<{ part: number }>(store, 'select part from piece where hash = ? order by part').all(hash)
  let parts = 0
  while (rows[parts]?.part === parts + 1) parts++
  return parts
}

/** A piece as frames, without the `there` parts after the first; it ends with its first part, which makes it whole. */
export function* partFrames(store: Store, hash: string, there: number): Generator<Buffer> {
  if (!hasPiece(store, hash)) {
    yield frame({ kind: 'erased', hash })
    return
  }
  let part = 0
  let first: Buffer | undefined
  for (const bytes of partsOfPiece(store, hash)) {
    if (part === 0) first = bytes
    else if (part > there) yield frame({ kind: 'piece', hash, part, last: false }, bytes)
    part++
  }
  yield frame({ kind: 'piece', hash, part: 0, last: true }, first)
}

/** Keeps a part that arrived. The last one is kept only when the whole is what its hash says. */
export function takePart(store: Store, { head, bytes }: Frame): void {
  if (head.kind !== 'piece' || hasPiece(store, head.hash)) return
  if (!head.last) keepLaterPart(store, head.hash, head.part, bytes)
  else if (!finishPiece(store, head.hash, bytes)) throw new Error(`content arrived damaged: ${head.hash}`)
}
