import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { FOLDS_CASE } from '../../install/path-key.ts'
import { DOT, hasDot } from './vault-paths.ts'

const IGNORES_CASE = new Map<string, boolean>()

/** Whether a copy's file system takes names that differ in letter case alone for the same. */
export function fileSystemIgnoresCase(folder: string): boolean {
  const root = resolve(folder)
  if (!hasDot(root)) return FOLDS_CASE
  let folds = IGNORES_CASE.get(root)
  if (folds === undefined) IGNORES_CASE.set(root, (folds = existsSync(join(root, DOT.toUpperCase()))))
  return folds
}
