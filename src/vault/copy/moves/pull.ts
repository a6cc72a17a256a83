import { basename, resolve } from 'node:path'
import { refusedBy } from '../../../base/refused.ts'
import {
  REMOTE_GONE,
  TAKEN_DOWN_CODE,
  UNREACHABLE,
  UNREACHABLE_PULL,
  VAULT_BUSY,
  VAULT_BUSY_PULL,
} from '../../cloud/no-cloud-words.ts'
import { mintRefused } from '../../cloud/vault-tokens.ts'
import { downloadRefusal } from '../../downloads/download-limit.ts'
import { pullWeight, wholeWeight } from '../../downloads/download-weight.ts'
import { remoteBranchGone } from '../../engine/copy-status.ts'
import { cutKelm } from '../../engine/output/error-words.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { noteUpToDate } from '../../history/incoming.ts'
import { unsentSince } from '../../history/outgoing.ts'
import { readPosition, refreshVersionCount } from '../../history/position.ts'
import { vaultBranch } from '../../history/read-branches.ts'
import { noSaveWords, saveAt, saveSignature } from '../../history/save-named.ts'
import { revisionFileSizes } from '../../history/save-sizes.ts'
import { changedPlaces, versionDiffQuiet } from '../../history/version-diff.ts'
import { tellingDropped } from '../../never-share/keep-never-share.ts'
import { movingCopy } from '../../never-share/moving-copy.ts'
import { namesNeverShare } from '../../never-share/never-share-list.ts'
import { clearRemoteGone, markRemoteGone, takenDownReason, whyGone } from '../../projects/gone-on-vault.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { unlessSilent, unreachableWhy, vaultReachable } from '../../projects/wait-for-cloud.ts'
import { tellsOfClashes } from '../../rules/own-folders.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { noteStatus, type ProjectRuntime } from '../../turns/runtime.ts'
import { type Clash, detectConflict } from '../clashes/merging/detect-conflict.ts'
import { clashesWaiting } from '../clashes/open-clashes.ts'
import { forgetGoingBack } from '../standing/gone-back.ts'
import { pushSuperposed } from '../transfer/auto-push.ts'
import { awaitOurPush } from '../transfer/await-our-push.ts'
import { carryEdits } from '../transfer/carry-edits.ts'
import { saveFirstWords } from '../transfer/files-in-the-way.ts'
import { type SyncResult, syncOnce } from '../transfer/sync-once.ts'
import { switchBranch } from './branch-switch.ts'
import { takePart } from './get-part-of-save.ts'
import { notPulled, type PullResult } from './pull-result.ts'

const SAVE_NAMED = /^(?:\d+|[0-9a-f]{6,64})$/i

export type PullOptions = {
  /** A save as a person names it. */
  revision?: string
  /** Take what that save changed. */
  changed?: boolean
  /** The files to take from that save. */
  only?: string[]
  /** Bring down more than the download limit. */
  yes?: boolean
  /** A save that the project's notification socket named. */
  ring?: string
  /** The vault's newest save, as a ring told it. */
  ringHead?: string
}

/** Brings a copy to the vault's newest save of its branch or to the save named, or takes files of that save. */
export async function syncNow(folder: string, options: PullOptions = {}): Promise<PullResult> {
  const root = resolve(folder)
  const { revision, changed, only = [] } = options
  const followsOthers = !revision && !changed && only.length === 0
  if (!followsOthers && !namesNeverShare(only)) return movingCopy(root, () => syncNowRun(root, options))
  if (!options.ring) forgetGoingBack(root)
  // The list is everybody's: what they took off it stays off, and the person learns what the next save may take.
  return tellingDropped(root, () => syncNowRun(root, options))
}

async function syncNowRun(root: string, options: PullOptions): Promise<PullResult> {
  const { revision = '', changed, only = [], ring } = options
  if (changed) return takeSave(root, revision)
  if (only.length > 0) return takePart(root, revision, only)
  // Anything else would reach the engine as more than the name of a save.
  const unknown = noSaveWords(root, revision)
  if (revision && !SAVE_NAMED.test(revision.trim())) return notPulled(unknown)
  const tooMuch = await weighed(root, options)
  if (tooMuch) return tooMuch
  await awaitOurPush(root)
  if (!isPublished(root)) return toOwnNewest(root, revision)
  const signature = revision ? await saveSignature(root, revision) : null
  const pin = revision ? await pinOf(root, signature ?? revision.trim()) : undefined
  const pulled = await holdingCopy(root, async project => {
    const reach = vaultReachable(root)
    const sync = await syncOnce(root, { revision: pin, reach, ring, mayTell: !ring })
    const read = await readSync(root, project, sync)
    // A sync that met a clash has failed, but where that was kept, all of the vault's saves are here.
    if (!pin && read.ok && !sync.ok) noteUpToDate(root)
    const isUnknown = revision !== '' && !signature && !read.ok && !read.code && sync.lacksPiece
    return isUnknown ? notPulled(unknown) : { ...read, ...(sync.aside && { aside: sync.aside }) }
  })
  if (!pulled) return notPulled(`${basename(root)} is still working`)
  const waiting = pulled.ok ? clashesWaiting(root) : undefined
  return waiting ? { ...pulled, waiting } : pulled
}

/** The refusal of a pull that would bring too much down. One that can't be measured is let through. */
async function weighed(root: string, { revision, ring, ringHead, yes }: PullOptions): Promise<PullResult | undefined> {
  if (ring || !isPublished(root)) return undefined
  const judge = async (weighing: ReturnType<typeof pullWeight>) => {
    const weight = await unlessSilent(
      root,
      weighing.catch(() => null),
    )
    return weight && { refusal: downloadRefusal(weight.bytes, weight.free, yes === true) }
  }
  const whole = revision ? undefined : await judge(wholeWeight(root))
  if (whole && !whole.refusal) return undefined
  const refusal = (await judge(pullWeight(root, revision || undefined, ringHead)))?.refusal
  return refusal && { ...refusal, changed: false }
}

/** A project of this machine alone may still stand behind its own branch. */
async function toOwnNewest(root: string, revision: string): Promise<PullResult> {
  const position = revision ? null : await readPosition(root)
  if (!position?.branchName || position.tip.toLowerCase() === position.revision.toLowerCase())
    return notPulled('this project is on this machine only. Publish it to sync with the cloud.')
  const carried = await holdingCopy(root, async () => (await carryEdits(root)) ?? {}).catch(refusedBy)
  if (carried && 'error' in carried) return notPulled(carried.error)
  const { keptNeverShare, ...moved } = await switchBranch(root, position.branchName)
  if (!moved.ok) return notPulled(moved.error || 'could not move it to its newest save')
  return { ok: true, changed: true, keptNeverShare }
}

/** What a sync came to, in words for the person, and noted in the project's records. */
async function readSync(root: string, project: ProjectRuntime, sync: SyncResult): Promise<PullResult> {
  if (!sync.ok) return readFailure(root, project, sync)
  const { changed, unfilled } = sync
  if (sync.mayBeGone && (await remoteBranchGone(root))) return remoteGone(root)
  clearRemoteGone(root)
  const clash = sync.merged ? await readClash(root, project) : NO_CLASH
  if (changed) {
    project.lastVersionAt = Date.now()
    await refreshVersionCount(root)
  }
  if (project.status !== 'conflict') noteStatus(project, 'ready')
  if (clash.found === 'waiting') return { ok: false, changed, error: clash.words }
  return { ok: true, changed: changed || clash.found === 'kept', ...(unfilled.length > 0 && { unfilled }) }
}

async function readFailure(root: string, project: ProjectRuntime, sync: SyncResult): Promise<PullResult> {
  const failed = { ok: false, changed: false }
  // The engine may give a silent vault up just before the look for it does.
  if (sync.unreachable || (sync.vaultBusy && !(await vaultReachable(root)))) {
    const why = unreachableWhy(root)
    return { ...failed, code: UNREACHABLE, error: UNREACHABLE_PULL, detail: why }
  }
  const blocked = sync.heldOpen ?? (await saveFirstWords(root, sync.edits))
  // A file that stopped the run may be called like words of the vault, which has the project then.
  const takenDown = blocked ? null : await takenDownReason(root, sync.takenDown)
  if (takenDown) return { ...failed, code: TAKEN_DOWN_CODE, error: takenDown }
  // Somebody who was taken off a project gets no token for it.
  const keptOff = sync.staleToken && mintRefused(repoIdAt(root) ?? '')
  if (!blocked && (sync.goneFromVault || keptOff)) return remoteGone(root)
  const clash = sync.mayHaveClashed ? await readClash(root, project) : NO_CLASH
  if (clash.found === 'kept') return { ok: true, changed: true }
  if (clash.found === 'waiting') return { ...failed, error: clash.words }
  if (blocked) return { ...failed, ...(sync.heldOpen && { code: 'in_use' }), error: blocked }
  if (sync.vaultBusy) {
    return { ...failed, code: VAULT_BUSY, error: VAULT_BUSY_PULL, detail: cutKelm(sync.out, -600) }
  }
  return { ...failed, error: cutKelm(sync.out, -240) || 'the sync failed' }
}

async function remoteGone(root: string): Promise<PullResult> {
  markRemoteGone(root)
  return { ok: false, changed: false, code: REMOTE_GONE, error: await whyGone(root) }
}

const NO_CLASH: Clash = { found: 'none' }

/** Looks for a clash. One that could be kept side by side is pushed; any other is the person's to resolve. */
async function readClash(root: string, project: ProjectRuntime): Promise<Clash> {
  const clash = await detectConflict(root, project)
  if (clash.found !== 'kept') return clash
  if (clash.paths.length > 0) return (await pushSuperposed(root, project, clash.paths)).clash ?? clash
  // A clash of the two lists of clashes alone names no file, and its save waits for the next push.
  noteStatus(project, 'ready')
  return clash
}

/** Takes every file that one save changed. */
async function takeSave(folder: string, save: string): Promise<PullResult> {
  const root = resolve(folder)
  if (!save) return notPulled('which save? `--changed` takes what one save changed')
  const name = basename(root)
  const signature = await saveSignature(root, save)
  if (!signature) return notPulled(noSaveWords(root, save))
  const row = await saveAt(root, signature)
  if (!row?.version) return notPulled(`could not read save ${save} of ${name}`)
  // By id: a save that came in by a merge shares its number with another.
  const [before] = row.parents
  const changes = await (before ? versionDiffQuiet(root, before, signature) : revisionFileSizes(root, signature))
  if (!changes.ok) return notPulled(changes.error || 'could not read what that save changed')
  const paths = changedPlaces(changes.files).filter(path => !tellsOfClashes(path))
  return paths.length > 0 ? takePart(root, signature, paths) : { ok: true, changed: false, taken: [] }
}

/** The save a sync must be pinned to; none when it is the vault's newest of the branch, which a plain sync brings. */
export async function pinOf(root: string, save: string): Promise<string | undefined> {
  const repository = repoIdAt(root)
  if (!repository) return save
  try {
    const branch = (await readPosition(root))?.branchId
    if (!branch) return save
    const [signature, onVault] = await Promise.all([saveSignature(root, save), vaultBranch(repository, branch)])
    // A plain sync would bring the person's own saves above it, too.
    const isNewest = signature !== null && signature === onVault.latest && (await unsentSince(root)) === undefined
    return isNewest ? undefined : save
  } catch {
    return save
  }
}
