import { clearVaultJwt } from '../cloud/vault-tokens.ts'
import { forgetProjectCaches } from '../folders/forget-caches.ts'
import { loadProjects, projectOf, recordAt, saveProjects } from '../projects/projects-file.ts'
import { runtimeOf } from '../turns/runtime.ts'
import { startWatcher } from '../watching/folder-watch.ts'
import { stopDoorbell } from '../watching/project-bells.ts'
import { isWatched } from '../watching/watch-tree.ts'

type Disconnected =
  | { ok: true; wasPublished: boolean; cloudDeleted: boolean }
  | { ok: false; error: string; wasPublished: false; cloudDeleted: false }

/** Keeps a project here as a local one, with its history, and forgets its cloud copy. */
export async function disconnectFromCloud(given: string): Promise<Disconnected> {
  const refused = (error: string) => ({
    ok: false as const,
    error,
    wasPublished: false as const,
    cloudDeleted: false as const,
  })
  const file = loadProjects()
  const record = projectOf(file, given)
  if (!record) return refused('project not found')
  const root = record.path
  const wasPublished = Boolean(record.vaultAt || record.hostedUrl)
  // A copy that was found gone counts as deleted from here on.
  if (record.remoteGoneAt && !record.cloudDeletedAt) record.cloudDeletedAt = record.remoteGoneAt
  for (const field of ['vaultAt', 'hostedUrl', 'hostedAt', 'remoteGoneAt', 'unpushedAt', 'unsentBranches'] as const)
    delete record[field]
  const saved = saveProjects(file)
  if (!saved.ok) return refused(saved.error)
  const watched = isWatched(root)
  forgetProjectCaches(root)
  stopDoorbell(root)
  clearVaultJwt()
  watchAgain(root, watched)
  return { ok: true, wasPublished, cloudDeleted: record.cloudDeletedAt !== undefined }
}

/**
 * After this process forgot what it knew of a project's old cloud copy: the project is still one here, and it goes on
 * being watched, saved and synced when it was.
 */
export function watchAgain(root: string, wasWatched: boolean): void {
  const record = recordAt(root)
  if (!record) return
  runtimeOf(root)
  if (wasWatched) startWatcher({ path: root, autoVersion: record.autoVersion === true, idleMs: record.idleMs })
}
