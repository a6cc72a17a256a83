import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { entriesOf, lstatAt } from '../../base/files-and-folders.ts'
import { isInFolder, pathKey, realPlace } from '../../install/path-key.ts'
import { DOT, hasDot } from '../engine/vault-paths.ts'
import { ownDataInside } from '../never-share/is-never-shared.ts'
import type { ProjectsFile } from '../projects/project-record.ts'

export const IS_PROJECT = 'already a project'

/** Why a folder cannot become a project: it is one, lies in one, or holds or leads to one, or this program's own data. */
export function rootClash(file: Readonly<ProjectsFile>, folder: string): string | undefined {
  const path = realPlace(folder)
  const others = file.projects.map(record => realPlace(record.path))
  if (others.some(other => pathKey(other) === pathKey(path))) return IS_PROJECT
  if (others.some(other => isInside(path, other) || isInside(other, path)))
    return 'overlaps a folder that is already a project'
  if (lstatAt(join(path, DOT))?.isSymbolicLink())
    return `its ${DOT} is a link: what it saves would go to the project behind that`
  return ownDataRefusal(path)
}

function ownDataRefusal(folder: string): string | undefined {
  const [data] = ownDataInside(folder)
  if (data === undefined) return undefined
  return `it holds your sign-in and what else Velloran keeps for you${data && ` (${data})`}, which nobody else may get: choose another folder`
}

/** Whether a path lies below a folder. */
export function isInside(path: string, folder: string): boolean {
  return isInFolder(path, folder) && pathKey(path) !== pathKey(folder)
}

/** Whether a folder is there and is a copy. */
export function rootReachable(folder: string): boolean {
  return existsSync(folder) && hasDot(folder)
}

const SYSTEM_NAMES = new Set(['.quarn', '.quarnignore', '.velloran', '.velloran.json'])

/** Whether a folder holds anything that is not the system's own. */
export function hasOwnFiles(folder: string): boolean {
  return entriesOf(folder).some(({ name }) => !SYSTEM_NAMES.has(name))
}

/** Why a file may not be written for a project at this place, or nothing; `what` is "bundle" and the like. */
export function insideProjectRefusal(root: string, target: string, what: string): string | undefined {
  if (!isInFolder(target, root)) return undefined
  return `write the ${what} outside the project's folder: a file there would be shared at the next save`
}

/** A folder somewhere below this one that is a copy of a project of its own, or nothing. */
export function copyInside(folder: string): string | undefined {
  for (const entry of entriesOf(folder)) {
    if (!entry.isDirectory() || entry.name === DOT) continue
    const below = join(folder, entry.name)
    const copy = hasDot(below) ? below : copyInside(below)
    if (copy !== undefined) return copy
  }
  return undefined
}
