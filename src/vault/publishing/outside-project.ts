import { isInFolder } from '../../install/path-key.ts'

/** Why a file may not be written for a project at this place, or nothing; `what` is "bundle" and the like. */
export function insideProjectRefusal(root: string, target: string, what: string): string | undefined {
  if (!isInFolder(target, root)) return undefined
  return `write the ${what} outside the project's folder: a file there would be shared at the next save`
}
