import { isHash } from '../../base/ids.ts'
import { kelm } from './kelm.ts'
import { kelmRows } from './output/output-lines.ts'

const FLAG_UNKNOWN = /unexpected argument|unrecognized|not a valid|unknown flag|unknown option/i

/** A stored run of a file's bytes. */
export type Piece = { hash: string; offset: number; length: number }

/** The pieces of a file in the copy's save, as far as they can be read; `cannot list` from an engine that lists none. */
export async function filePieces(root: string, path: string): Promise<Piece[] | 'cannot list' | undefined> {
  const run = await kelm(root, ['--json', 'file', 'dump', '--path', path, '--pieces'], { offline: true })
  if (run.ok) return piecesFromDump(run.out)
  return FLAG_UNKNOWN.test(run.out) ? 'cannot list' : undefined
}

/** The pieces in a file dump; nothing when a record of it is malformed. */
export function piecesFromDump(out: string): Piece[] | undefined {
  const pieces = kelmRows(out, 'fileDump').map(({ address, offset, sizeContent }) => ({
    hash: String(address ?? '')
      .split('-', 1)[0]!
      .toLowerCase(),
    offset: Number(offset),
    length: Number(sizeContent),
  }))
  const isSize = (size: number) => Number.isFinite(size) && size >= 0
  const sound = pieces.every(({ hash, offset, length }) => isHash(hash) && isSize(offset) && isSize(length))
  return sound ? pieces : undefined
}
