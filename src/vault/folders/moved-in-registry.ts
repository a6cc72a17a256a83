import { existsSync } from 'node:fs'
import { movedAlong } from '../../install/path-key.ts'
import { movePartials } from '../downloads/partial-downloads.ts'
import { hasDot, repoIdAt } from '../engine/vault-paths.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import { loadProjects, type ProjectsSaved, projectsNow, saveProjects } from '../projects/projects-file.ts'
import { movePins } from '../tags/save-pins.ts'

/** Lists a project, and those inside it, at the place where its folder is now, with all that is kept here by its place. */
export function movedInRegistry(from: string, to: string): ProjectsSaved {
  const file = loadProjects()
  for (const record of file.projects) record.path = movedAlong(record.path, from, to)
  if (file.lastOpen) file.lastOpen = { path: movedAlong(file.lastOpen.path, from, to) }
  const saved = saveProjects(file)
  if (saved.ok) {
    movePins(from, to)
    movePartials(from, to)
  }
  return saved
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
