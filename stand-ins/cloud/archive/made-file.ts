import type { ArchivedFile } from './archive.ts'

const WORD = 4

/** A file of any size that no disk holds: each four of its bytes are the number of their place, so each range is told apart. */
export function madeFile(path: string, size: number): ArchivedFile {
  return {
    path,
    size,
    read(start, end) {
      const first = Math.floor(start / WORD)
      const bytes = Buffer.alloc((Math.ceil(end / WORD) - first) * WORD)
      for (let at = 0; at < bytes.length; at += WORD) bytes.writeUInt32BE((first + at / WORD) >>> 0, at)
      return bytes.subarray(start - first * WORD, end - first * WORD)
    },
  }
}
