import { closeSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { openToRead } from '../../base/regular-file.ts'
import { DOT } from './vault-paths.ts'

const ID_BYTES = 16

/** A copy's identity on the vault, 32 hex digits, read afresh; null when the folder has none. */
export function repoIdAt(root: string): string | null {
  let file: number | undefined
  try {
    file = openToRead(join(root, DOT, 'id'))
    const bytes = Buffer.alloc(ID_BYTES)
    return readSync(file, bytes, 0, ID_BYTES, 0) === ID_BYTES ? bytes.toString('hex') : null
  } catch {
    return null
  } finally {
    if (file !== undefined) closeSync(file)
  }
}
