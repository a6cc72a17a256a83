import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonOr, writeJsonAtomic } from '../../base/json-file.ts'
import { textsIn } from '../../base/json-of.ts'
import { SLASHES_AT_END } from '../../base/texts.ts'
import { ignoreTest } from '../rules/never-share-rules.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'
import { keptOutside } from './kept-outside.ts'
import { neverShareLines } from './never-share-list.ts'
import { exactLine } from './private-keys.ts'

/**
 * What lay here unshared when somebody else took its rule off the never-share list, or when its folder's link went. It
 * stays out of saves until its own person saves it by name. A folder ends with a slash. What the list names again is kept
 * out by that.
 */
export function stillUnshared(root: string): string[] {
  const held = heldIn(root)
  if (held.length === 0) return []
  const isListed = ignoreTest(neverShareLines(root) ?? [])
  return held.filter(path => !isListed(path.replace(/\/$/, ''), path.endsWith('/')))
}

/** The lock lines that keep it out. */
export function unsharedLocks(root: string): string[] {
  return stillUnshared(root).map(path => (path.endsWith('/') ? `${exactLine(path.slice(0, -1))}/` : exactLine(path)))
}

export function keepUnshared(root: string, paths: readonly string[]): void {
  write(root, [...heldIn(root), ...paths])
}

/** Its person names it in a save: it is shared from then on. Whether anything of these was held. */
export function shareByName(root: string, names: readonly string[]): boolean {
  const held = heldIn(root)
  const named = new Set(names.map(name => name.replace(SLASHES_AT_END, '').toLowerCase()))
  const left = held.filter(path => !named.has(path.replace(/\/$/, '').toLowerCase()))
  if (left.length < held.length) write(root, left)
  return left.length < held.length
}

/** It is noted twice: the folder may go elsewhere, and a new history take the place of the one in it. */
function heldIn(root: string): string[] {
  const here = textsIn(readJsonOr<unknown>(fileOf(root), []))
  return [...new Set([...here, ...(keptOutside(root, 'unshared').read() ?? [])])].filter(Boolean)
}

function write(root: string, paths: string[]): void {
  const held = [...new Set(paths)].filter(path => existsSync(join(root, path))).sort()
  if (held.length > 0) writeJsonAtomic(fileOf(root), held)
  else rmSync(fileOf(root), { force: true })
  keptOutside(root, 'unshared').write(held)
}

function fileOf(root: string): string {
  return join(root, QUARN_DIR, 'velloran-still-unshared')
}
