import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { entriesOf } from '../../base/folder-entries.ts'
import { lstatAt } from '../../base/stat-at.ts'
import { isInFolder, pathKey, realPlace } from '../../install/path-key.ts'
import { DOT, hasDot } from '../engine/vault-paths.ts'
import { ownDataInside } from '../never-share/own-data.ts'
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
