/*
 * Deletes a project's copy on the vault and brings it back, keeping the project's record on this
 * computer in step. Both ways first settle whether the step is allowed, then post to the hub
 * through `postUsage`, and change the record only after the hub has agreed. The delete leaves a
 * time, a deadline and the old link in the record, and the restore reads these to decide whether
 * it may run and whether to publish the link again. Each of the two runs one at a time, and cached
 * tokens are dropped after both.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { isId } from '../../base/ids.ts'
import { fieldsOf, words } from '../../base/json-of.ts'
import { oneAtATime } from '../../base/one-at-a-time.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { askCloud, textOfAnswer, tryLater } from '../cloud/ask-cloud.ts'
import { signedHeaders } from '../cloud/client-identity.ts'
import { currentShareCredential } from '../cloud/credential.ts'
import { dayOf } from '../cloud/no-cloud-words.ts'
import { keptOrigins } from '../cloud/origins.ts'
import { resolveHostedAddress } from '../cloud/resolve-address.ts'
import { SIGN_IN_FIRST, staleWaitMs, whyNoToken } from '../cloud/vault-requests.ts'
import { clearVaultJwt, forgetVaultJwt, vaultJwt } from '../cloud/vault-tokens.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { forgetProjectCaches } from '../folders/forget-caches.ts'
import { myRung, type Rung } from '../projects/access.ts'
import { recordAddress, slugFor } from '../projects/cloud-address.ts'
import { OF_DELETED_COPY } from '../projects/gone-on-vault.ts'
import {
  changeProject,
  loadProjects,
  type ProjectRecord,
  projectOf,
  projectsNow,
  recordAt,
} from '../projects/projects-file.ts'
import { repoIdOf } from '../projects/repo-id.ts'
import { stopDoorbell } from '../watching/project-bells.ts'
import { isWatched } from '../watching/watch-tree.ts'
import { watchAgain } from './disconnect.ts'
import { publishToHosted } from './publish.ts'

type CloudCopyDeleted = { ok: true; restoreUntil?: number } | Refused

/** Deletes a project's cloud copy; the vault can bring it back for a time, and the copy here stays. */
export const deleteFromVault = oneAtATime('delete of the cloud copy', deleteFromVaultOnce)

async function deleteFromVaultOnce(root: string): Promise<CloudCopyDeleted> {
  const record = recordAt(root)
  if (!record) return { ok: false, error: 'project not found' }
  // Nothing was ever published from here, so the wish is already met and no request is made.
  if (!record.vaultAt && !record.hostedUrl) return { ok: true }
  const repository = repoIdOf(root) ?? recordedId(record.repoId)
  const notAllowed = deleteRefusal(await myRung(root))
  if (!repository) return notAllowed ?? { ok: false, error: 'this project has no repository id on disk or on record' }
  // A refusal isn't final yet: `deletedBefore` checks whether the copy is already gone, in which
  // case the record is updated just as after a fresh delete.
  const forgotten = notAllowed
    ? await deletedBefore(repository, notAllowed)
    : await forgetHostedRepository(repository, slugFor(root))
  if (!forgotten.ok) return forgotten
  const { restoreUntil } = forgotten
  const kept = changeProject(root, project => {
    // Must be read before the loop below removes `hostedUrl`, or the restore would not know that
    // there was a link.
    const link = project.hostedUrl
    for (const field of ['vaultAt', 'hostedUrl', 'hostedAt', 'remoteGoneAt'] as const) delete project[field]
    project.cloudDeletedAt = Date.now()
    // Without a new deadline the old one has to go, or one left from an earlier delete would make
    // `notRestorable` refuse. The link below is treated the same way.
    if (restoreUntil === undefined) delete project.cloudDeletedUntil
    else project.cloudDeletedUntil = restoreUntil
    if (link === undefined) delete project.cloudDeletedLink
    else project.cloudDeletedLink = link
  })
  // Done even when the record could not be written, because the cloud copy is gone by now either
  // way.
  stopDoorbell(root)
  clearVaultJwt()
  if (!kept.ok) return { ok: false, error: `the cloud copy is deleted, but not noted here: ${kept.error}` }
  return { ok: true, ...(restoreUntil === undefined ? {} : { restoreUntil }) }
}

/** The answer to an earlier try may have been lost: a project that is deleted has nobody who may do anything to it. */
async function deletedBefore(repository: string, notAllowed: Refused): Promise<CloudCopyDeleted> {
  // Only the code 'deleted' turns the refusal into a success. With any other outcome, a failed
  // lookup included, the caller gets the first refusal back.
  const found = await resolveHostedAddress(repository)
  if (found.ok || found.code !== 'deleted') return notAllowed
  return { ok: true, ...(found.restoreUntil === undefined ? {} : { restoreUntil: found.restoreUntil }) }
}

/** Only what the site says now counts: a kept answer may be older than the person's rights. */
function deleteRefusal(rung: Rung): Refused | null {
  // An error that came with the rung is told before the two reasons worded here.
  if (!rung.live) {
    const why = currentShareCredential() === '' ? SIGN_IN_FIRST : 'could not ask the site whether you may delete it'
    return { ok: false, error: rung.error ?? why }
  }
  if (rung.may.delete) return null
  const error =
    'deleting a project from the cloud is for the owner of the team that pays for it, on a project they can open. You can uninstall your local copy instead.'
  return { ok: false, code: 'rung_too_low', error }
}

/**
 * The id in the projects file is used only when it has the form of an id; otherwise it counts as
 * missing.
 */
function recordedId(id: string | undefined): string | null {
  return isId(id) ? id : null
}

/**
 * The middle case is a success with a shortcoming: the copy is back, but its link was not served
 * again, and `error` says why if that was tried.
 */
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
  // Only the id on disk will do here; unlike the delete, this doesn't fall back on the one in the
  // record.
  const repository = repoIdAt(root)
  const error = notRestorable(record, await isDeleted(record, repository))
  if (error) return { ok: false, error }
  if (!repository) return { ok: false, error: 'this project has no repository id on disk' }
  const restored = await restoreHostedRepository(repository)
  if (!restored.ok) return restored
  const found = await resolveHostedAddress(repository)
  // The address is noted only if the answer is about this very repository. A failed lookup doesn't
  // stop the restore, which has already happened at the hub.
  if (found.ok && found.repository === repository && found.slug) {
    recordAddress(loadProjects(), repository, found.slug)
  }
  let hadLink = found.ok && found.publicLink
  const kept = changeProject(root, project => {
    // Has to come before the loop that clears the fields of the deleted copy. A link counts if the
    // vault reports one or the record remembers one.
    hadLink ||= (project.cloudDeletedLink ?? project.hostedUrl) !== undefined
    project.vaultAt = Date.now()
    for (const field of OF_DELETED_COPY) delete project[field]
  })
  if (!kept.ok) return { ok: false, error: `the cloud copy is back, but not noted here: ${kept.error}` }
  forgetProjectCaches(root)
  clearVaultJwt()
  watchAgain(root, isWatched(root))
  if (!hadLink) return { ok: true, publicLink: false }
  // The vault has the copy back by now, so a failure to publish is reported beside `ok: true` and
  // doesn't undo anything.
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
  // A note in the record is enough and saves a request. The vault is asked only when the record
  // says the project is still published.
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
  // Without a known deadline the vault is left to decide. With one, the last moment still counts:
  // a deadline of 5000 passes at 5000 and is refused at 5001.
  if (cloudDeletedUntil === undefined || cloudDeletedUntil >= Date.now()) return null
  return `the restore window closed on ${dayOf(cloudDeletedUntil)}; \`quarn republish\` publishes it again as a new copy`
}

/** Deletes a project's cloud copy, confirmed by its address; answers until when it can come back. */
async function forgetHostedRepository(
  repository: string,
  slug: string,
): Promise<{ ok: true; restoreUntil?: number } | Refused> {
  const posted = await postUsage('forget', { repository, confirm: slug })
  if (!posted.ok) return posted
  const until = posted.said.restore_until
  // The hub counts in seconds and the record in milliseconds, so 1700000000 becomes 1700000000000.
  // Anything but a number is left out.
  return { ok: true, ...(typeof until === 'number' ? { restoreUntil: until * 1000 } : {}) }
}

/** Brings a deleted cloud copy back with its history. */
async function restoreHostedRepository(repository: string): Promise<{ ok: true } | Refused> {
  const posted = await postUsage('restore', { repository })
  return posted.ok ? { ok: true } : posted
}

/**
 * Posts one request to the hub and turns whatever goes wrong, thrown errors included, into a
 * refusal, so callers need no `catch`.
 */
async function postUsage(
  what: 'forget' | 'restore',
  body: Record<string, string>,
): Promise<{ ok: true; said: Record<string, unknown> } | Refused> {
  try {
    for (let attempt = 1; ; attempt++) {
      const token = await vaultJwt()
      if (token === null) return refused(whyNot())
      const answer = await askCloud(`${keptOrigins().hub}/usage/${what}`, {
        method: 'POST',
        headers: { ...signedHeaders(token), 'content-type': 'application/json' },
        body: JSON.stringify(body),
      })
      const text = await textOfAnswer(answer)
      // Only a first answer of 401 that names a stale token is tried again, so at most two
      // requests go out. The token must be forgotten first, or `vaultJwt` could hand out the same
      // one.
      if (attempt === 1 && answer.status === 401 && text.includes('token_stale')) {
        forgetVaultJwt()
        if (text.includes('changed since this token was minted')) await wait(staleWaitMs(text))
        continue
      }
      const said = fieldsOf(text)
      // A good status isn't enough: the body must say `ok` as well. Otherwise the hub's own
      // message is preferred, then its `error`, and last a sentence made from the status, such as
      // "forget answered 503".
      if (answer.ok && said.ok) return { ok: true, said }
      const code = words(said.code)
      const error =
        words(said.message) ?? words(said.error) ?? `${what} answered ${answer.status}${tryLater(answer.status)}`
      return { ok: false, error, ...(code === undefined ? {} : { code }) }
    }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}

/** Why the account has no token: it is signed out, or the hub did not answer. */
function whyNot(): string {
  // The sign-in sentence is exchanged for 'signed out' before it reaches `refused`; other reasons
  // go through unchanged.
  const why = whyNoToken('')
  return why === SIGN_IN_FIRST ? 'signed out' : why
}
