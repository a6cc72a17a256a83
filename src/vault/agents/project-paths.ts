import { join, relative, resolve, sep } from 'node:path'
import { FOLDS_CASE, isInFolder, realPlace } from '../../install/path-key.ts'
import { copyAround } from '../engine/vault-paths.ts'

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

/**
 * A place as it lies in one of these projects' folders. Agents name their own folder without the links on the way to
 * it, such as that of a home folder moved to another disk.
 */
export function placeAsListed(place: string, roots: readonly string[]): string {
  // Only in a copy: a listed place may be on a drive that is away, which can take long to say so.
  if (roots.some(root => isInFolder(place, root)) || !copyAround(place)) return place
  const root = roots.find(root => isInFolder(place, realPlace(root)))
  return root === undefined ? place : join(root, relative(realPlace(root), place))
}

export function projectRelKey(path: string): string {
  return FOLDS_CASE ? path.toLowerCase() : path
}

export function sameRel(one: string, other: string): boolean {
  return projectRelKey(one) === projectRelKey(other)
}
