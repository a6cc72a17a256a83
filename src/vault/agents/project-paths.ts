import { resolve, sep } from 'node:path'
import { FOLDS_CASE, isInFolder } from '../../install/path-key.ts'

/** A file's path below a project's root, with forward slashes; null for one outside, and for the root itself. */
export function pathUnder(root: string, file: string): string | null {
  const [folder, path] = [resolve(root), resolve(file)]
  if (!isInFolder(path, folder) || path.length === folder.length) return null
  // Not by comparing the two: they may be spelled in different letters.
  return path
    .slice(folder.length)
    .split(sep)
    .filter(part => part !== '')
    .join('/')
}

export function projectRelKey(path: string): string {
  return FOLDS_CASE ? path.toLowerCase() : path
}

export function sameRel(one: string, other: string): boolean {
  return projectRelKey(one) === projectRelKey(other)
}
