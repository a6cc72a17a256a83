import { existsSync } from 'node:fs'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { vaultRemoteRefusal } from '../engine/vault-address.ts'
import { isPublished, loadProjects } from '../projects/projects-file.ts'
import type { ServiceProject } from './service-host.ts'

/** The published projects that the background service may hear, in the order of the projects file. */
export function serviceProjects(): ServiceProject[] {
  return loadProjects().projects.flatMap(({ path, name }) => {
    if (!existsSync(path) || !isPublished(path) || vaultRemoteRefusal(path, []) !== null) return []
    const repository = repoIdAt(path)
    return repository ? [{ path, name, repository }] : []
  })
}
