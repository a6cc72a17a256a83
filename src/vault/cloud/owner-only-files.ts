import { chmodSync, mkdirSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { replaceFile } from '../../base/replace-file.ts'

/** Makes a folder that only its owner can open; an existing one is closed to others. */
export function privateDir(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  if (process.platform !== 'win32' && (statSync(folder).mode & 0o077) !== 0) chmodSync(folder, 0o700)
}

/**
 * Writes a whole file that only its owner can read. The text goes into a new file that takes the old one's place, so
 * that it never lies in a file that was open to others.
 */
export function writePrivate(file: string, text: string, { flush = true } = {}): void {
  privateDir(dirname(file))
  replaceFile(file, text, { mode: 0o600, flush })
}
