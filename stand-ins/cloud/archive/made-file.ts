import type { ArchivedFile } from './archive.ts'

const WORD = 4

/** A file of any size that no disk holds: each four of its bytes are the number of their place, the lowest first. */
export function madeFile(path: string, size: number): ArchivedFile {
  return {
    path,
    size,
    read(start, end) {
      const first = Math.floor(start / WORD)
      const words = new Uint32Array(Math.ceil(end / WORD) - first)
      for (let at = 0; at < words.length; at++) words[at] = first + at
      return Buffer.from(words.buffer).subarray(start - first * WORD, end - first * WORD)
    },
  }
}
