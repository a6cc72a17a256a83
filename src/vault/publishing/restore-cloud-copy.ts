import { oneAtATime } from '../../base/one-at-a-time.ts'
import { restoreHostedRepository } from '../cloud/delete-or-restore.ts'
import { dayOf } from '../cloud/no-cloud-words.ts'
import { resolveHostedAddress } from '../cloud/resolve-address.ts'
import { clearVaultJwt } from '../cloud/vault-tokens.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { forgetProjectCaches } from '../folders/forget-caches.ts'
import { recordAddress } from '../projects/cloud-address.ts'
import { changeProject, loadProjects, type ProjectRecord, projectOf, projectsNow } from '../projects/projects-file.ts'
import { isWatched } from '../watching/watch-tree.ts'
import { watchAgain } from './disconnect.ts'
import { publishToHosted } from './publish.ts'

type CloudCopyRestored =
  | { ok: true; publicLink: boolean; url: string }
  | { ok: true; publicLink: false; url?: undefined; error?: string }
  | { ok: false; error: string; code?: string }

/** Brings a deleted cloud copy back with its history, and its link when it had one. */
export const restoreFromVault = oneAtATime('restore of the cloud copy', restoreFromVaultOnce)

async function restoreFromVaultOnce(given: string): Promise<CloudCopyRestored> {
  const record = projectOf(projectsNow(), given)
  if (!record) return { ok: false, error: 'project not found' }
  const root = record.path
  const repository = repoIdAt(root)
  const error = notRestorable(record, await isDeleted(record, repository))
  if (error) return { ok: false, error }
  if (!repository) return { ok: false, error: 'this project has no repository id on disk' }
  const restored = await restoreHostedRepository(repository)
  if (!restored.ok) return restored
  const found = await resolveHostedAddress(repository)
  if (found.ok && found.repository === repository && found.slug) {
    recordAddress(loadProjects(), repository, found.slug)
  }
  let hadLink = found.ok && found.publicLink
  const kept = changeProject(root, project => {
    hadLink ||= (project.cloudDeletedLink ?? project.hostedUrl) !== undefined
    project.vaultAt = Date.now()
    const ended = ['cloudDeletedAt', 'cloudDeletedUntil', 'cloudDeletedLink', 'remoteGoneAt'] as const
    for (const field of ended) delete project[field]
  })
  if (!kept.ok) return { ok: false, error: `the cloud copy is back, but not noted here: ${kept.error}` }
  forgetProjectCaches(root)
  clearVaultJwt()
  watchAgain(root, isWatched(root))
  if (!hadLink) return { ok: true, publicLink: false }
  const served = await publishToHosted(root)
  return served.ok
    ? { ok: true, publicLink: served.publicLink, url: served.url }
    : { ok: true, publicLink: false, error: served.error }
}

/** Whether the cloud copy was deleted, as far as this computer knows; another one may have done that just now. */
async function isDeleted(
  { cloudDeletedAt, remoteGoneAt, vaultAt }: ProjectRecord,
  repository: string | null,
): Promise<boolean> {
  if (cloudDeletedAt || remoteGoneAt) return true
  if (!vaultAt) return false
  const found = await resolveHostedAddress(repository ?? '')
  return !found.ok && found.code === 'deleted'
}

function notRestorable({ cloudDeletedUntil, vaultAt }: ProjectRecord, deleted: boolean): string | null {
  if (!deleted) {
    return vaultAt
      ? 'this project is in the cloud already'
      : 'this copy did not delete the project from the cloud; `quarn push` publishes it'
  }
  if (cloudDeletedUntil === undefined || cloudDeletedUntil >= Date.now()) return null
  return `the restore window closed on ${dayOf(cloudDeletedUntil)}; \`quarn republish\` publishes it again as a new copy`
}
