import type { Shares } from '../cloud/cloud-list.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { writeManifest } from '../projects/manifest.ts'
import { loadProjects, saveProjects } from '../projects/projects-file.ts'

/**
 * Takes over the names that projects were given on the site. Each comes over once: a name given here afterwards stands
 * until the site's changes again.
 */
export function takeCloudNames(shares: Shares): void {
  const names = new Map(
    [...(shares.projects ?? []), ...(shares.received ?? [])].flatMap(({ repositoryId, displayName }) =>
      repositoryId && displayName ? [[repositoryId, displayName] as const] : [],
    ),
  )
  if (names.size === 0) return
  const file = loadProjects()
  const renamed = file.projects.filter(record => {
    const given = record.vaultAt ? names.get(repoIdAt(record.path) ?? '') : undefined
    if (given === undefined) return false
    const name = record.copyLabel ? `${given} (${record.copyLabel})` : given
    if (name === record.name || given === record.lastCloudName) return false
    record.name = name
    record.lastCloudName = given
    return true
  })
  if (renamed.length > 0 && saveProjects(file).ok) for (const record of renamed) writeManifest(record)
}
