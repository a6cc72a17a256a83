import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { readableText } from '../../base/readable-text.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'
import { keyHeadAt } from './key-head.ts'
import { unreadHeldOf } from './unread-held.ts'

const PRIVATE_KEYS_FILE = 'private-keys'

/** The private keys that are held out of a project's saves. */
export function heldKeysOf(root: string): string[] {
  return heldKeysText(root).split('\n').flatMap(pathIn)
}

function pathIn(line: string): string[] {
  try {
    const path: unknown = JSON.parse(line)
    return typeof path === 'string' && path !== '' ? [path] : []
  } catch {
    return []
  }
}

const heldKeysText = (root: string) => readableText(heldKeysFile(root)) ?? ''

export function writeHeldKeys(root: string, paths: readonly string[]): void {
  const lines = [...new Set(paths)].sort().map(path => `${JSON.stringify(path)}\n`)
  if (lines.join('') === heldKeysText(root)) return
  if (lines.length > 0) replaceFile(heldKeysFile(root), lines.join(''))
  else rmSync(heldKeysFile(root), { force: true })
}

function heldKeysFile(root: string): string {
  return join(root, QUARN_DIR, PRIVATE_KEYS_FILE)
}

/**
 * The lock lines of held keys and of files held because they could not be read. A file that no longer reads as a key
 * leaves the list on the way.
 */
export function contentLocksOf(root: string, nothingMarked: boolean): string[] {
  if (nothingMarked) return []
  const listed = heldKeysOf(root)
  const keys = listed.filter(path => keyHeadAt(root, path) !== 'not')
  if (keys.length < listed.length) writeHeldKeys(root, keys)
  return [...new Set([...keys, ...unreadHeldOf(root)])].map(exactLine)
}

/** A rule that names one path from the project's root. What has a meaning in rules, or ends a line, becomes a "?". */
export function exactLine(path: string): string {
  return `/${path.replace(/[*?[\]\\!#\s]/g, '?')}`
}
