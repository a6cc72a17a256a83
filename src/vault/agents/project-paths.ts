import { isAbsolute, relative, sep } from 'node:path'
import { FOLDS_CASE } from '../../install/path-key.ts'

/** A file's path in a project, with forward slashes; null for one outside, and for the project itself. */
export function pathInProject(root: string, file: string): string | null {
  const path = relative(root, file)
  const isOutside = path === '' || path === '..' || path.startsWith(`..${sep}`) || isAbsolute(path)
  return isOutside ? null : path.split(sep).join('/')
}

export function projectRelKey(path: string): string {
  return FOLDS_CASE ? path.toLowerCase() : path
}

export function sameRel(one: string, other: string): boolean {
  return projectRelKey(one) === projectRelKey(other)
}
