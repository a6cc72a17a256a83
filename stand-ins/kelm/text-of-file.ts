import { isMergeableText } from '../../src/base/mergeable-text.ts'
import type { FileEntry } from '../store/file-lists.ts'
import { readPiece } from '../store/pieces.ts'
import type { Copy } from './copy.ts'
import { needPieces } from './missing-pieces.ts'

/** One side of a comparison. */
export type Side = { hash: string; size: number; read(): Buffer | undefined }

/** Larger files are compared as a whole, and never read into memory. */
const MOST_TEXT = 8 * 1024 * 1024

/** The text of a file that can be shown line by line, empty for no file; undefined for any other. */
export function textOfFile(side: Side | undefined): string | undefined {
  if (!side) return ''
  const bytes = side.size <= MOST_TEXT ? side.read() : undefined
  return bytes && isMergeableText(bytes) ? bytes.toString() : undefined
}

export function savedSide(copy: Copy, file: FileEntry | undefined): Side | undefined {
  return (
    file && {
      ...file,
      read() {
        needPieces(copy, [file.hash])
        return readPiece(copy.store, file.hash)
      },
    }
  )
}
