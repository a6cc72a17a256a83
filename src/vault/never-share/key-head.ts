import { closeSync, fstatSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { openToRead } from '../../base/regular-file.ts'
import { KEY_HEAD_BYTES } from '../rules/never-share-rules.ts'

/** Nothing is there that could hold a key. */
const NO_FILE = new Set(['ENOENT', 'ENOTDIR', 'EISDIR'])

/** How far a file is read that holds certificates: its key may stand behind all of them. */
const PEM_MOST_BYTES = 1024 * 1024

/** Whether a file reads as a private key. One that can't be read may be one. */
export function keyHeadAt(root: string, path: string): 'key' | 'not' | 'unread' {
  let file: number | undefined
  try {
    file = openToRead(join(root, path))
    if (!fstatSync(file).isFile()) return 'not'
    const head = textFrom(file, KEY_HEAD_BYTES)
    const isCutOff = head.length === KEY_HEAD_BYTES && head.includes('-----BEGIN')
    return isPrivateKeyHead(isCutOff ? textFrom(file, PEM_MOST_BYTES) : head) ? 'key' : 'not'
  } catch (error) {
    return NO_FILE.has((error as NodeJS.ErrnoException).code ?? '') ? 'not' : 'unread'
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

/** The beginning of a file, one character a byte. */
function textFrom(file: number, most: number): string {
  const bytes = Buffer.alloc(most)
  let length = 0
  for (let read = -1; read !== 0 && length < most; length += read)
    read = readSync(file, bytes, length, most - length, length)
  return bytes.toString('latin1', 0, length)
}

/** Every textual form of a private key says so in its opening line; a certificate doesn't. */
function isPrivateKeyHead(head: string): boolean {
  return head.includes('-----BEGIN') && head.includes('PRIVATE KEY')
}
