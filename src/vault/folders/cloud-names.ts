import { plainLine } from '../../base/plain-text.ts'
import type { Shares } from '../cloud/cloud-projects.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { uniqueNameIn } from '../projects/project-names.ts'
import type { ProjectRecord, ProjectsFile } from '../projects/project-record.ts'
import { loadProjects, saveProjects } from '../projects/projects-file.ts'
import { writeManifest } from './write-manifest.ts'

/**
 * Takes over the names that projects were given on the site. Each comes over once: a name given here afterwards stands
 * until the site's changes again.
 */
export function takeCloudNames(shares: Shares): void {
  const names = new Map(
    [...(shares.projects ?? []), ...(shares.received ?? [])].flatMap(({ repositoryId, displayName }) => {
      const name = plainLine(displayName)
      return repositoryId && name !== '' ? [[repositoryId, name] as const] : []
    }),
  )
  if (names.size === 0) return
  const file = loadProjects()
  const taken = file.projects.flatMap(record => {
    const given = record.vaultAt ? names.get(repoIdAt(record.path) ?? '') : undefined
    if (given === undefined || given === record.lastCloudName) return []
    const wanted = record.copyLabel ? `${given} (${record.copyLabel})` : given
    const name = wanted === record.name ? wanted : freeFor(file, record, wanted)
    const isRenamed = name !== record.name
    record.name = name
    record.lastCloudName = given
    // The file travels with the project, which is called otherwise only here.
    return [{ path: record.path, name: given, isRenamed }]
  })
  if (taken.length === 0 || !saveProjects(file).ok) return
  for (const project of taken) if (project.isRenamed) writeManifest(project)
}

/** Two people may call their projects the same, and commands go by the name. */
function freeFor(file: ProjectsFile, record: ProjectRecord, name: string): string {
  const projects = file.projects.filter(other => other !== record)
  const isTaken = projects.some(other => other.name.toLowerCase() === name.toLowerCase())
  return isTaken ? uniqueNameIn({ ...file, projects }, name) : name
}
