/*
 * Asks the cloud about the repository id found in a folder and notes the answer on the project's
 * record: either a hosted address or a deletion. It acts only while the record has no cloud marks,
 * and the marks it sets make later calls return early.
 */
import { resolveHostedAddress } from '../cloud/resolve-address.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { recordAddress } from '../projects/cloud-address.ts'
import type { ProjectRecord, ProjectsFile } from '../projects/project-record.ts'
import { loadProjects, projectOf, saveProjects } from '../projects/projects-file.ts'

/** Takes over what the cloud knows of a copy's repository; answers in words what that was, if anything. */
export async function adoptByRepositoryId(root: string): Promise<string | undefined> {
  const id = repoIdAt(root)
  if (!id || !unadopted(loadProjects(), root)) return undefined
  const found = await resolveHostedAddress(id)
  // The list is loaded and checked again because the record may have changed or gone during the
  // request.
  const file = loadProjects()
  const record = unadopted(file, root)
  if (!record) return undefined
  const now = Date.now()
  if (found.ok) {
    // Only the answer is lowercased, so `id` has to be in lower case to match.
    if (found.repository.toLowerCase() !== id || !found.slug) return undefined
    Object.assign(record, { vaultAt: now, slugFromLink: true, repoId: id })
    recordAddress(file, id, found.slug)
    return `adopted the hosted project ${found.slug}`
  }
  // Other failures leave the record unmarked, so a later call can ask again.
  if (found.code !== 'deleted') return undefined
  Object.assign(record, { repoId: id, cloudDeletedAt: now })
  if (found.restoreUntil) record.cloudDeletedUntil = found.restoreUntil
  else delete record.cloudDeletedUntil
  saveProjects(file)
  return 'its cloud copy was deleted'
}

/** The project's record while it knows nothing of a cloud copy. */
function unadopted(file: ProjectsFile, root: string): ProjectRecord | undefined {
  const record = projectOf(file, root)
  return record && !record.vaultAt && !record.cloudDeletedAt && !record.remoteGoneAt ? record : undefined
}
