import { isUtf8 } from 'node:buffer'

const MOST = 8 * 1024 * 1024

/**
 * Whether bytes may be split into lines and written back: not too many, no zero byte, and valid UTF-8, since other
 * encodings would lose their accented letters on the way.
 */
export function isMergeableText(bytes: Uint8Array): boolean {
  return bytes.length <= MOST && !bytes.includes(0) && isUtf8(bytes)
}
