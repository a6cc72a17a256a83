import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { safeSegment } from '../../base/file-names.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { REMOTE_GONE, REMOTE_GONE_WORDS } from '../cloud/no-cloud-words.ts'
import { isRegion, REGION_FIXED, type Region, regionFixedWords } from '../cloud/regions.ts'
import { resolveHostedAddress } from '../cloud/resolve-address.ts'
import { DEFAULT_BRANCH_NAME, setVaultAccess } from '../cloud/share-links.ts'
import { publishHosted } from '../cloud/share-listing.ts'
import { clearVaultJwt } from '../cloud/vault-tokens.ts'
import { holdSwapped } from '../copy/clashes/beside/held-out-of-saves.ts'
import { commitRefusal } from '../copy/saves/commit/commit-refusal.ts'
import { commitMaybeInParts } from '../copy/saves/commit/save-parts.ts'
import { pushFailedAtWall } from '../copy/transfer/push-failure.ts'
import { pushWithMerge } from '../copy/transfer/push-with-merge.ts'
import { sendOtherBranches } from '../copy/transfer/send-other-branches.ts'
import { createOnVault } from '../engine/create-repository.ts'
import { kelmTransfer } from '../engine/kelm.ts'
import { cutKelm } from '../engine/output/error-words.ts'
import { pushedSoFar, pushRun } from '../engine/output/push-output.ts'
import { stageAll } from '../engine/stage.ts'
import { nameVaultInUse, vaultBaseFor } from '../engine/vault-address.ts'
import { repoIdAt, vaultDir } from '../engine/vault-paths.ts'
import { FIRST_VERSION } from '../folders/first-save.ts'
import { rootReachable } from '../folders/folder-refusal.ts'
import { renameProject } from '../folders/rename-project.ts'
import { currentBranchOf } from '../history/branches.ts'
import { readPosition, readPositionNow } from '../history/position.ts'
import { readBranchList } from '../history/read-branches.ts'
import { chooseAddress, slugFor } from '../projects/cloud-address.ts'
import { OF_DELETED_COPY, takeUpRestored, whyGone } from '../projects/gone-on-vault.ts'
import { folderNameFor } from '../projects/new-project-folder.ts'
import type { PublishIntent } from '../projects/project-record.ts'
import { changeProject, type ProjectRecord, recordAt } from '../projects/projects-file.ts'
import { ensureRepoId } from '../projects/repo-id.ts'
import { serviceRescan } from '../service-calls/ask-service.ts'
import { BUSY, holdingStill } from '../turns/holding-copy.ts'
import { tellPublish } from '../turns/progress.ts'
import { noteStatus, type ProjectRuntime } from '../turns/runtime.ts'
import { startDoorbell } from '../watching/project-bells.ts'
import { declareIntent } from './team-and-region.ts'

/** A first push sends everything: the engine need not ask the vault what it has. */
const FIRST_PUSH_ENV = { KELM_UNCHECKED_MAX: '0' }

type Published = { ok: true; region?: Region } | Refused

/** Sends a project to the vault, making its cloud copy when it has none. */
export async function publishToVault(root: string, given: PublishIntent = {}): Promise<Published> {
  await takeUpRestored(root)
  const asked = await publishable(root, given)
  if (!asked.ok) return asked
  return (await holdingStill(root, project => publishInTurn(root, project, given))) ?? refused(BUSY)
}

async function publishInTurn(root: string, project: ProjectRuntime, given: PublishIntent): Promise<Published> {
  // The wait may have been for another publish of this project.
  const now = await publishable(root, given)
  if (!now.ok) return now
  if (!rootReachable(root)) return refused("this project's folder is not reachable right now")
  noteStatus(project, 'importing', 'publishing')
  try {
    return await saveAndSend(root, project, now.record, intentFor(now.record, given))
  } finally {
    noteStatus(project, 'ready')
  }
}

/** The project's record as it is now, when it can be published as asked. */
async function publishable(root: string, given: PublishIntent): Promise<{ ok: true; record: ProjectRecord } | Refused> {
  const record = recordAt(root)
  if (!record) return refused('project not found')
  if (record.cloudDeletedAt || record.remoteGoneAt) {
    const why = await whyGone(root)
    const isDeleted = why === REMOTE_GONE_WORDS
    const what = isDeleted ? 'A deleted cloud copy' : 'A project that others closed to you'
    const ways = `${what} cannot be reconnected: \`quarn republish\` publishes this project again as a new copy, \`quarn disconnect\` keeps it local.`
    // One that was kept here alone since may be new to this cloud, which refuses it where it is others'.
    if (isDeleted || record.vaultAt) return { ...refused(`${why} ${ways}`), code: REMOTE_GONE }
  }
  const { region } = intentFor(record, given)
  if (record.vaultAt && isRegion(record.region) && region && region !== record.region) {
    return { ...refused(regionFixedWords(record.name, record.region)), code: REGION_FIXED }
  }
  return { ok: true, record }
}

/** What the caller asks for, and for the rest what the person chose before. */
function intentFor({ home }: ProjectRecord, given: PublishIntent): PublishIntent {
  return {
    team: given.team ?? home?.team,
    publicLink: given.publicLink ?? home?.publicLink,
    region: given.region ?? home?.region,
  }
}

async function saveAndSend(
  root: string,
  project: ProjectRuntime,
  record: ProjectRecord,
  intent: PublishIntent,
): Promise<Published> {
  const first = !record.vaultAt
  if (first) nameVaultInUse(root)
  // Later on, a save takes only what its person had it take.
  const notSaved = (await readPositionNow(root)) ? null : await saveAll(root)
  if (notSaved) return refused(notSaved)
  tellPublish({ path: root, phase: 'pushing' })
  const repository = repoIdAt(root)
  if (!repository) return refused('this project has no local history yet')
  const address = await chooseAddress(root, repository, record)
  if (!address.ok) return address
  let region = isRegion(record.region) ? record.region : undefined
  if (first) {
    if (intent.publicLink) {
      const noted = changeProject(root, project => void (project.openedByPublish = true))
      if (!noted.ok) return noted
    }
    const declared = await declareIntent(address.slug, intent)
    if (!declared.ok) return declared
    region = declared.region ?? region
    const made = await register(root, repository, address)
    if (!made.ok) return made
    const mayBeOpen = intent.publicLink ?? !record.openedByPublish
    const notClosed = made.publicLink && !mayBeOpen ? await closeToOthers(repository, record) : null
    if (notClosed) return refused(notClosed)
  }
  const notSent = address.registered ? await pushMerging(root, project) : await push(root, ['push'], true)
  if (notSent) return refused(notSent.words)
  const stayed = first ? await pushFurtherBranches(root, record) : null
  if (stayed) return refused(stayed)
  const kept = changeProject(root, project => {
    project.vaultAt = Date.now()
    delete project.unpushedAt
    delete project.home
    delete project.openedByPublish
    for (const field of OF_DELETED_COPY) delete project[field]
    if (region) project.region = region
  })
  if (!kept.ok) return refused(`everything was sent, but this computer could not note it: ${kept.error}`)
  // What can't go now is noted, so that whoever looks at the project hears that it waits.
  await sendOtherBranches(root)
  // The site knows a new project by its address: it gets the name that the project has here.
  if (record.name !== folderNameFor(slugFor(root))) await renameProject(root, record.name).catch(() => {})
  void ensureRepoId(root).catch(() => {})
  startDoorbell(root)
  // It would hear of the project within half a minute only.
  await serviceRescan().catch(() => {})
  return { ok: true, region }
}

/** Saves the whole folder; answers why it could not be saved. */
async function saveAll(root: string): Promise<string | null> {
  tellPublish({ path: root, phase: 'saving' })
  const staged = await stageAll(root)
  await holdSwapped(root)
  const saved = await commitMaybeInParts(root, FIRST_VERSION, staged.files)
  if (saved.ok) return null
  if (saved.noSave !== 'nothing new') return commitRefusal(saved.out)
  // Nothing to save is fine, unless the engine never got to look.
  return staged.ok ? null : commitRefusal(staged.out)
}

/**
 * The project may be open to everybody from before, as after a first publish that was cut short, when this one is to be
 * private. Answers why it is open still.
 */
async function closeToOthers(repository: string, { name }: ProjectRecord): Promise<string | null> {
  const closed = await setVaultAccess(repository, { publicLink: false }, { name })
  if (closed.ok) return null
  return `anyone with its link can open ${name} from before, and that could not be changed, so nothing was sent: ${closed.error}`
}

/** Has the engine make the repository on the vault; answers whether anyone with its link may open that. */
async function register(
  root: string,
  repository: string,
  { slug, registered }: { slug: string; registered: boolean },
): Promise<{ ok: true; publicLink: boolean } | Refused> {
  const desk = join(vaultDir(), 'register', safeSegment(slug))
  rmSync(desk, { recursive: true, force: true })
  mkdirSync(desk, { recursive: true })
  const address = `${vaultBaseFor(root)}/${slug}`
  const made = await createOnVault(desk, address, repository)
  if (!made.ok && !(registered && made.exists)) return refused(made.error)
  const found = await resolveHostedAddress(slug)
  if (!found.ok || found.repository !== repository) {
    const why = found.ok ? 'no answer' : found.error || found.code
    return refused(`the vault did not register the address ${slug} for this project (${why}); nothing was published`)
  }
  // Tokens minted before know nothing of the new repository.
  clearVaultJwt()
  return { ok: true, publicLink: found.publicLink }
}

/** Why a push failed; at the wall when the account may not send more. */
type NotSent = { words: string; atWall: boolean }

/** Others may have sent more to a project that the vault has from before. */
async function pushMerging(root: string, project: ProjectRuntime): Promise<NotSent | null> {
  const sent = await pushWithMerge(root, project)
  if (sent.ok) return null
  const wall = await pushFailedAtWall(root, sent)
  return { words: wall ?? cutKelm(sent.out, -200), atWall: wall !== null }
}

/** Pushes, telling how far it is. */
async function push(root: string, args: string[], first: boolean): Promise<NotSent | null> {
  const run = await kelmTransfer(root, args, {
    ...(first ? { env: FIRST_PUSH_ENV } : {}),
    onLine(line) {
      const progress = pushedSoFar(line)
      if (progress) tellPublish({ path: root, phase: 'pushing', ...progress })
    },
  })
  if (run.ok) return null
  const wall = await pushFailedAtWall(root, pushRun(run))
  return { words: wall ?? cutKelm(run.out, -200), atWall: wall !== null }
}

/** A first push sends the branch the copy is on; a share link shows main, and a bundle came with all its branches. */
async function pushFurtherBranches(root: string, record: ProjectRecord): Promise<string | null> {
  const on = await currentBranchOf(root)
  const current = on.ok ? on.branch : DEFAULT_BRANCH_NAME
  const here = (await readBranchList(root, true)).out.filter(({ remote }) => !remote)
  const branches = here.map(({ name }) => name)
  if (current !== DEFAULT_BRANCH_NAME && branches.includes(DEFAULT_BRANCH_NAME)) {
    const failed = await push(root, ['branch', 'push', DEFAULT_BRANCH_NAME], true)
    if (failed) return `${current} was sent, but main, the version a link shows, was not: ${failed.words}`
  }
  if (!record.fromBundle) return null
  for (const name of branches) {
    if (name === current || name === DEFAULT_BRANCH_NAME) continue
    const failed = await push(root, ['branch', 'push', name], true)
    if (failed) return failed.atWall ? failed.words : `the branch ${name} was not sent: ${failed.words}`
  }
  return null
}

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
