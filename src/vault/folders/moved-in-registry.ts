import { existsSync } from 'node:fs'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { hasDot } from '../engine/vault-paths.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import { loadProjects, type ProjectsSaved, projectsNow, saveProjects } from '../projects/projects-file.ts'
import { isInside } from './root-clash.ts'

/** Lists a project, and those inside it, at the place where its folder is now. */
export function movedInRegistry(from: string, to: string): ProjectsSaved {
  // A project inside it moved along.
  const placeNow = (path: string) => (path === from || isInside(path, from) ? to + path.slice(from.length) : path)
  const file = loadProjects()
  for (const record of file.projects) record.path = placeNow(record.path)
  if (file.lastOpen) file.lastOpen = { path: placeNow(file.lastOpen.path) }
  return saveProjects(file)
}

/**
 * The listed project of this name whose folder somebody moved here by other means. Of several copies that are gone
 * nothing tells which one this is.
 */
export function movedHere(path: string, name: string): Readonly<ProjectRecord> | undefined {
  const id = hasDot(path) ? repoIdAt(path) : null
  if (!id) return undefined
  const gone = projectsNow().projects.filter(record => record.repoId === id && !existsSync(record.path))
  const [project] = gone
  return gone.length === 1 && [project?.name, project?.lastCloudName].includes(name) ? project : undefined
}
