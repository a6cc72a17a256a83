import { closeSync, openSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { KEY_HEAD_BYTES } from '../rules/never-share-rules.ts'

/** Not there, or a folder: nothing that could hold a key. */
const NO_FILE = new Set(['ENOENT', 'ENOTDIR', 'EISDIR'])

/** Whether a file's first bytes read as a private key. One that can't be read may be one. */
export function keyHeadAt(root: string, path: string): 'key' | 'not' | 'unread' {
  let file: number | undefined
  try {
    file = openSync(join(root, path), 'r')
    const head = Buffer.alloc(KEY_HEAD_BYTES)
    const length = readSync(file, head, 0, KEY_HEAD_BYTES, 0)
    return isPrivateKeyHead(head.toString('latin1', 0, length)) ? 'key' : 'not'
  } catch (error) {
    return NO_FILE.has((error as NodeJS.ErrnoException).code ?? '') ? 'not' : 'unread'
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

/** Every textual form of a private key says so in its opening line; a certificate doesn't. */
function isPrivateKeyHead(head: string): boolean {
  return head.includes('-----BEGIN') && head.includes('PRIVATE KEY')
}
