import { isUtf8 } from 'node:buffer'
import { readFileSync } from 'node:fs'
import { statAt } from './files-and-folders.ts'

const MOST = 8 * 1024 * 1024

/**
 * Whether bytes may be split into lines and written back: not too many, no zero byte, and valid UTF-8, since other
 * encodings would lose their accented letters on the way.
 */
export function isMergeableText(bytes: Uint8Array, most = MOST): boolean {
  return bytes.length <= most && !bytes.includes(0) && isUtf8(bytes)
}

/** Such a file's text; null for any other file, and for a folder that has taken its place. */
export function mergeableTextAt(file: string): string | null {
  const found = statAt(file)
  if (!found?.isFile() || found.size > MOST) return null
  const bytes = readFileSync(file)
  return isMergeableText(bytes) ? bytes.toString('utf8') : null
}
