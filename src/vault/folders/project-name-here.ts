import { existsSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { plainLine } from '../../base/plain-text.ts'
import { hasDot, repoIdAt } from '../engine/vault-paths.ts'
import { manifestName } from '../projects/manifest.ts'
import { uniqueNameIn } from '../projects/project-names.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import { projectsNow } from '../projects/projects-file.ts'
import { movedHere } from './moved-in-registry.ts'

export type Called = Pick<ProjectRecord, 'name' | 'copyLabel' | 'lastCloudName'>

/** What a folder is called here once it is a project: as wished, else by a name that no other project has. */
export function calledHere(path: string, wished?: string): Called {
  // A folder that was a project before brings the name that its other copies share.
  const own = manifestName(path) ?? plainLine(basename(path))
  if (movedHere(path, wished ?? own)) return { name: wished ?? own }
  // That name is known, and does not take the place of the one given here.
  const known = hasDot(path) ? { lastCloudName: own } : {}
  if (wished !== undefined) return { name: wished, ...known }
  const file = projectsNow()
  if (!hasCopyHere(path)) return { name: uniqueNameIn(file, own), ...known }
  const copyLabel = basename(dirname(path))
  return { name: uniqueNameIn(file, `${own} (${copyLabel})`), copyLabel, ...known }
}

function hasCopyHere(path: string): boolean {
  const id = hasDot(path) ? repoIdAt(path) : null
  return id !== null && projectsNow().projects.some(other => other.repoId === id && existsSync(other.path))
}
