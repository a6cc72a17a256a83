import { DEFAULT_BRANCH_NAME, type PublishIntent } from '../cloud/publish-intent.ts'
import type { Region } from '../cloud/regions.ts'
import { resolveHostedAddress } from '../cloud/resolve-address.ts'
import { setVaultAccess } from '../cloud/set-public.ts'
import { publishHosted } from '../cloud/wait-for-link.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { readPosition } from '../history/position.ts'
import { slugFor } from '../projects/cloud-address.ts'
import { changeProject, type ProjectRecord, recordAt } from '../projects/projects-file.ts'
import { publishToVault } from './publish.ts'
import { tellPublish } from './publish-progress.ts'

/** What a project's share link serves after it was published. */
export type Hosted =
  | {
      ok: true
      url: string
      files?: number
      bytes: number
      partial?: true
      publicLink: boolean
      region?: Region
    }
  | { ok: false; error: string; code?: string }

/** Publishes a project and waits until its share link serves the newest save. */
export async function publishToHosted(root: string, given: PublishIntent = {}): Promise<Hosted> {
  const record = recordAt(root)
  if (!record) return { ok: false, error: 'project not found' }
  const repository = repoIdAt(root)
  const access = await accessFor(record, repository, given.publicLink)
  if (!access.ok) return access
  const { publicLink } = access
  const published = await publishToVault(root, { ...given, publicLink })
  if (!published.ok) {
    tellPublish({ path: root, phase: 'failed', error: published.error })
    return published
  }
  if (publicLink && repository) {
    tellPublish({ path: root, phase: 'linking' })
    const kept = await setVaultAccess(repository, { publicLink }, { name: record.name })
    if (!kept.ok) console.warn(`[publish] the public listing of ${record.name} was not kept: ${kept.error}`)
  }
  tellPublish({ path: root, phase: 'checking' })
  const served = await publishHosted(slugFor(root), { version: await numberOnMain(root) })
  if (!served.ok) {
    tellPublish({ path: root, phase: 'failed', error: served.error })
    return served
  }
  const { url, files } = served
  tellPublish({ path: root, phase: 'done', ...(files === undefined ? {} : { files }) })
  changeProject(root, project => {
    project.hostedUrl = url
    project.hostedAt = Date.now()
    project.sharedAt ??= Date.now()
  })
  return { ...served, publicLink, ...(published.region ? { region: published.region } : {}) }
}

/** The number of the save that the link is to serve. Of another branch's saves it serves none, nor do their numbers count there. */
async function numberOnMain(root: string): Promise<number | undefined> {
  const position = await readPosition(root)
  return position?.branchName === DEFAULT_BRANCH_NAME ? position.revisionNumber : undefined
}

type Access = { ok: true; publicLink: boolean } | { ok: false; error: string; code?: string }

/** Who may open the project: what the caller asks, else what holds on the cloud, else what was chosen before. */
async function accessFor(
  record: ProjectRecord,
  repository: string | null,
  asked: boolean | undefined,
): Promise<Access> {
  const chosen = asked ?? record.home?.publicLink ?? false
  const found = record.vaultAt && repository ? await resolveHostedAddress(repository) : undefined
  if (!found?.ok) return { ok: true, publicLink: chosen }
  if (asked === undefined || asked === found.publicLink) return { ok: true, publicLink: found.publicLink }
  const set = await setVaultAccess(found.repository, { publicLink: asked }, { name: record.name })
  return set.ok ? { ok: true, publicLink: asked } : set
}
