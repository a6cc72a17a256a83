import { isUtf8 } from 'node:buffer'

/**
 * Whether bytes may be split into lines and written back: not too many, no zero byte, and valid UTF-8, since other
 * encodings would lose their accented letters on the way.
 */
export function isMergeableText(bytes: Uint8Array, most = 8 * 1024 * 1024): boolean {
  return bytes.length <= most && !bytes.includes(0) && isUtf8(bytes)
}
