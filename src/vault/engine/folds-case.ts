import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { FOLDS_CASE } from '../../install/path-key.ts'
import { DOT, hasDot } from './vault-paths.ts'

const known = new Map<string, boolean>()

/** Whether a copy's file system takes names that differ in letter case alone for the same. */
export function fileSystemIgnoresCase(root: string): boolean {
  const copy = resolve(root)
  if (!hasDot(copy)) return FOLDS_CASE
  let folds = known.get(copy)
  if (folds === undefined) known.set(copy, (folds = existsSync(join(copy, DOT.toUpperCase()))))
  return folds
}

export function resetForTests(): void {
  known.clear()
}
