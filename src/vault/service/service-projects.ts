import { existsSync } from 'node:fs'
import { vaultRemoteRefusal } from '../engine/vault-address.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import { projectsNow } from '../projects/projects-file.ts'
import type { ServiceProject } from './service-host.ts'

/** What was found for the records of the projects file as it stands: the service looks every half a minute. */
const found = new WeakMap<Readonly<ProjectRecord>, ServiceProject>()

/** The published projects that the background service may hear, in the order of the projects file. */
export function serviceProjects(): ServiceProject[] {
  return projectsNow().projects.flatMap(record => {
    if (!record.vaultAt || !existsSync(record.path)) return []
    const project = found.get(record) ?? hearable(record)
    if (project) found.set(record, project)
    return project ?? []
  })
}

function hearable({ path, name }: Readonly<ProjectRecord>): ServiceProject | undefined {
  const repository = vaultRemoteRefusal(path, []) === null ? repoIdAt(path) : null
  return repository ? { path, name, repository } : undefined
}
