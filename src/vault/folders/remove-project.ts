import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { vaultHost } from '../../install/vault-host.ts'
import { pruneSlugRows } from '../projects/cloud-address.ts'
import { managedRoot } from '../projects/new-project-folder.ts'
import { loadProjects, type ProjectsSaved, saveProjects } from '../projects/projects-file.ts'
import { stopWatcher } from '../watching/folder-watch.ts'
import { isInside } from './folder-refusal.ts'
import { forgetProjectCaches } from './forget-caches.ts'

/** Takes a project off the list, and on request moves a folder that the system made to the trash. */
export async function removeProject(path: string, trash = false): Promise<ProjectsSaved> {
  const file = loadProjects()
  file.projects = file.projects.filter(record => record.path !== path)
  pruneSlugRows(file)
  const saved = saveProjects(file)
  if (!saved.ok) return saved
  stopWatcher(path)
  forgetProjectCaches(path)
  const folder = resolve(path)
  if (trash && isInside(folder, managedRoot()) && existsSync(folder)) {
    await vaultHost()
      .trash(folder)
      .catch(() => {})
  }
  return saved
}
