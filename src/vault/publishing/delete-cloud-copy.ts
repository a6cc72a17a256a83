import { isId } from '../../base/ids.ts'
import { oneAtATime } from '../../base/one-at-a-time.ts'
import type { Refused } from '../../base/refused.ts'
import { forgetHostedRepository } from '../cloud/delete-or-restore.ts'
import { resolveHostedAddress } from '../cloud/resolve-address.ts'
import { clearVaultJwt } from '../cloud/vault-tokens.ts'
import { myRung, type Rung } from '../projects/access.ts'
import { slugFor } from '../projects/cloud-address.ts'
import { changeProject, recordAt } from '../projects/projects-file.ts'
import { repoIdOf } from '../projects/repo-id.ts'
import { stopDoorbell } from '../watching/project-bells.ts'

type CloudCopyDeleted = { ok: true; restoreUntil?: number } | Refused

/** Deletes a project's cloud copy; the vault can bring it back for a time, and the copy here stays. */
export const deleteFromVault = oneAtATime('delete of the cloud copy', deleteFromVaultOnce)

async function deleteFromVaultOnce(root: string): Promise<CloudCopyDeleted> {
  const record = recordAt(root)
  if (!record) return { ok: false, error: 'project not found' }
  if (!record.vaultAt && !record.hostedUrl) return { ok: true }
  const repository = repoIdOf(root) ?? recordedId(record.repoId)
  const notAllowed = deleteRefusal(await myRung(root))
  if (!repository) return notAllowed ?? { ok: false, error: 'this project has no repository id on disk or on record' }
  const forgotten = notAllowed
    ? await deletedBefore(repository, notAllowed)
    : await forgetHostedRepository(repository, slugFor(root))
  if (!forgotten.ok) return forgotten
  const { restoreUntil } = forgotten
  const kept = changeProject(root, project => {
    const link = project.hostedUrl
    for (const field of ['vaultAt', 'hostedUrl', 'hostedAt', 'remoteGoneAt'] as const) delete project[field]
    project.cloudDeletedAt = Date.now()
    if (restoreUntil === undefined) delete project.cloudDeletedUntil
    else project.cloudDeletedUntil = restoreUntil
    if (link === undefined) delete project.cloudDeletedLink
    else project.cloudDeletedLink = link
  })
  stopDoorbell(root)
  clearVaultJwt()
  if (!kept.ok) return { ok: false, error: `the cloud copy is deleted, but not noted here: ${kept.error}` }
  return { ok: true, ...(restoreUntil === undefined ? {} : { restoreUntil }) }
}

/** The answer to an earlier try may have been lost: a project that is deleted has nobody who may do anything to it. */
async function deletedBefore(repository: string, notAllowed: Refused): Promise<CloudCopyDeleted> {
  const found = await resolveHostedAddress(repository)
  if (found.ok || found.code !== 'deleted') return notAllowed
  return { ok: true, ...(found.restoreUntil === undefined ? {} : { restoreUntil: found.restoreUntil }) }
}

/** Only what the site says now counts: a kept answer may be older than the person's rights. */
function deleteRefusal(rung: Rung): Refused | null {
  if (!rung.live) return { ok: false, error: rung.error ?? 'could not ask the site whether you may delete it' }
  if (rung.may.delete) return null
  const error =
    'deleting a project from the cloud is for the owner of the team that pays for it, on a project they can open. You can uninstall your local copy instead.'
  return { ok: false, code: 'rung_too_low', error }
}

function recordedId(id: string | undefined): string | null {
  return isId(id) ? id : null
}
