import { existsSync, lstatSync } from 'node:fs'
import { join } from 'node:path'
import { lastLine } from '../../../base/last-line.ts'
import { tellTreeChanged } from '../../engine/buses.ts'
import { kelm, LONG_WORK_MS } from '../../engine/kelm.ts'
import type { KelmResult } from '../../engine/kelm-result.ts'
import { kelmTransfer } from '../../engine/kelm-transfer.ts'
import { engineSaid } from '../../engine/said.ts'
import { stagedDeletions } from '../../engine/stage-summary.ts'
import { unheldIn } from '../../engine/unheld.ts'
import { hasDot } from '../../engine/vault-paths.ts'
import { readPositionNow } from '../../history/position.ts'
import { forgetHeldBack } from '../../never-share/held-back.ts'
import { projectsNow } from '../../projects/projects-file.ts'
import { markUnpushed } from '../../projects/push-records.ts'
import { vaultReachable } from '../../projects/reachability.ts'
import { queueStickyTags } from '../../tags/sticky-tags.ts'
import { type ProjectRuntime, runtime } from '../../turns/runtime.ts'
import { detectConflict } from '../merging/detect-conflict.ts'
import { holdSwapped } from '../record/swapped-edits.ts'
import { commitVersion, onlineWhenElsewhere } from '../saving/commit.ts'
import { commitFailDetail } from '../saving/commit-words.ts'
import { keepRewound, putBackRewound } from '../saving/rewound-files.ts'
import { commitMaybeInParts } from '../saving/save-parts.ts'
import { secretInTheWay } from '../saving/secret-in-the-way.ts'
import { targetList } from '../saving/target-list.ts'
import { formerPlaces } from '../saving/unsaved-here.ts'
import { autoPush } from '../transfer/auto-push.ts'
import { pushFailDetail } from '../transfer/push-words.ts'
import { syncOnce } from '../transfer/sync-once.ts'
import { pushOwed, saved } from './cycle-events.ts'
import { massDelete, massDeleteWords } from './mass-delete.ts'
import { nothingWaits } from './quiet-time.ts'

/** Another operation of this process has the project. */
export const CYCLE_BUSY = 'busy'

const RESTAGE_MS = 120_000
const COMMIT_MS = 600_000

export type CycleOptions = {
  /** The person said yes to a save that deletes a great many files. */
  yes?: boolean | undefined
}

type Cycle = CycleOptions & {
  names: readonly string[] | null
  message: string
  namedPaths?: readonly string[] | undefined
}

/** The version cycle itself, under the save lock and in the project's cycle slot. */
export async function heldCycle(root: string, cycle: Cycle): Promise<typeof CYCLE_BUSY | undefined> {
  const project = runtime.get(root)
  if (!project) return undefined
  if (project.busy) return CYCLE_BUSY
  delete project.lastSave
  delete project.lastParts
  delete project.refusal
  delete project.unheld
  forgetHeldBack(root)
  if (!existsSync(root) || !hasDot(root)) {
    fail(project, 'folder is not reachable right now, so versioning is paused. Nothing was deleted.')
    return undefined
  }
  project.busy = true
  try {
    await syncStageAndSave(root, project, cycle)
  } catch (error) {
    fail(project, `could not save: ${(error as Error).message}`)
  } finally {
    project.busy = false
  }
  return undefined
}

async function syncStageAndSave(root: string, project: ProjectRuntime, asked: Cycle): Promise<void> {
  const startedAt = Date.now()
  const vault = await vaultOf(root)
  const sync = vault.reachable ? await syncOnce(root) : { ok: true, merged: false, out: '' }
  const mayClash = sync.merged || (!sync.ok && engineSaid(sync.out, 'may have clashed'))
  if (mayClash && (await detectConflict(root, project))) return

  const staged = await stageChanges(root, asked)
  project.unheld = unheldIn(staged.out)
  if (!staged.ok && engineSaid(staged.out, 'piece not here')) {
    fail(project, couldNotSave(staged))
    return tellTreeChanged(root)
  }
  if (!asked.yes && !sync.merged && (await refuseMassDelete(root, project, asked, staged))) return tellTreeChanged(root)

  const cycle = await withFormerPlaces(root, asked)
  await holdSwapped(root, { stage: !cycle.namedPaths })
  const first = await commitOnce(root, project, cycle, sync.merged, staged)
  const commit = await commitPast(root, project, cycle, first)
  if (commit === 'ended') return
  const save = saveIn(commit)
  if (save) project.lastSave = save
  if (commit.ok) await afterSave(root, project, vault, startedAt)
  else await afterNoSave(root, project, staged, commit)
}

/** Whether the project has a cloud copy, sends its saves there by itself, and could do so now. */
type Vault = { published: boolean; auto: boolean; reachable: boolean }

async function vaultOf(root: string): Promise<Vault> {
  const record = projectsNow().projects.find(one => one.path === root)
  const published = record?.vaultAt !== undefined
  const auto = published && record.autoPush === true
  return { published, auto, reachable: auto && (await vaultReachable(root)) }
}

/** Named paths are staged by their commit. Known names spare the engine the reading of the whole folder. */
async function stageChanges(root: string, { names, namedPaths }: Cycle): Promise<KelmResult> {
  if (namedPaths) return { ok: true, out: '' }
  const run = (...args: string[]) =>
    onlineWhenElsewhere(root, true, offline => kelm(root, args, { offline, timeoutMs: LONG_WORK_MS }))
  if (!names?.length || names.some(name => /[\r\n]/.test(name))) return run('stage', '.', '--scan')
  const list = targetList('dirty', names)
  try {
    const known = await run('dirty', '--targets', list.file)
    return await (known.ok ? run('stage', '.') : run('stage', '.', '--scan'))
  } finally {
    list.remove()
  }
}

async function refuseMassDelete(
  root: string,
  project: ProjectRuntime,
  { namedPaths }: Cycle,
  staged: KelmResult,
): Promise<boolean> {
  const gone = namedPaths?.filter(path => !lstatSync(join(root, path), { throwIfNoEntry: false })).length
  const refused = massDelete(root, gone ?? stagedDeletions(staged.out), staged.out)
  if (!refused) return false
  if (!namedPaths) await unstageAll(root)
  fail(project, massDeleteWords(refused.deleting, refused.of))
  project.refusal = { code: 'mass_delete', ...refused }
  return true
}

async function unstageAll(root: string): Promise<void> {
  await kelm(root, ['unstage', '.'], { offline: true, timeoutMs: RESTAGE_MS })
}

async function withFormerPlaces(root: string, cycle: Cycle): Promise<Cycle> {
  const { namedPaths } = cycle
  return namedPaths ? { ...cycle, namedPaths: [...namedPaths, ...(await formerPlaces(root, namedPaths))] } : cycle
}

async function commitOnce(
  root: string,
  project: ProjectRuntime,
  { message, namedPaths }: Cycle,
  merged: boolean,
  staged: KelmResult,
): Promise<KelmResult> {
  if (merged || namedPaths) return commitVersion(root, message, commitOptions(namedPaths))
  const run = await commitMaybeInParts(root, message, staged.out, LONG_WORK_MS, (part, of) => {
    project.detail = `saving part ${part} of ${of}`
    tellTreeChanged(root)
  })
  if (run.parts > 1) project.lastParts = run.parts
  return run
}

function commitOptions(paths: readonly string[] | undefined) {
  return { timeoutMs: COMMIT_MS, offline: true, paths }
}

/** Goes on where a commit met something that can be got over; the first answer stands where nothing can. */
async function commitPast(
  root: string,
  project: ProjectRuntime,
  cycle: Cycle,
  first: KelmResult,
): Promise<KelmResult | 'ended'> {
  if (first.ok) return first
  if (engineSaid(first.out, 'branch moved on meanwhile')) return commitOverTip(root, project, cycle, first)
  if (engineSaid(first.out, 'still in conflict')) return commitPastClash(root, project, cycle)
  return first
}

/** A merge waited here. Once its clash is kept side by side, the save that does so has taken what was staged. */
async function commitPastClash(
  root: string,
  project: ProjectRuntime,
  { message, namedPaths }: Cycle,
): Promise<KelmResult | 'ended'> {
  delete project.superposed
  if (await detectConflict(root, project)) return 'ended'
  if (!namedPaths) await kelm(root, ['stage', '.', '--scan'], { offline: true, timeoutMs: RESTAGE_MS })
  await holdSwapped(root, { stage: !namedPaths })
  const rest = await commitVersion(root, message, commitOptions(namedPaths))
  const position = project.superposed && engineSaid(rest.out, 'nothing to save') ? await readPositionNow(root) : null
  if (!position) return rest
  return { ok: true, out: `Revision : ${position.revisionNumber}\nSignature : ${position.revision}` }
}

/**
 * The copy stands behind its branch: moves it to the branch's newest save with the person's files as they are, and
 * saves them over that. When the move fails, the first commit's failure stands.
 */
async function commitOverTip(
  root: string,
  project: ProjectRuntime,
  cycle: Cycle,
  first: KelmResult,
): Promise<KelmResult | 'ended'> {
  const { message, namedPaths } = cycle
  await unstageAll(root)
  const refused = (secret: string) => ({ ok: false, out: `Commit failed: ${secret}` })
  const secret = await secretInTheWay(root, 'tip')
  if (secret) return refused(secret)
  const aside = await keepRewound(root)
  const moved = await kelmTransfer(root, ['sync', '--forward-changes'])
  await putBackRewound(root, aside, moved.ok)
  if (!moved.ok) {
    if (await detectConflict(root, project, { markOnly: true })) return 'ended'
    const secretThere = await secretInTheWay(root, 'remote')
    return secretThere ? refused(secretThere) : first
  }
  if (!namedPaths) {
    const staged = await kelm(root, ['stage', '.', '--scan'], { offline: true, timeoutMs: RESTAGE_MS })
    // What came after the save that the copy stood on counts as deleted only now.
    if (!cycle.yes && (await refuseMassDelete(root, project, cycle, staged))) {
      tellTreeChanged(root)
      return 'ended'
    }
  }
  await holdSwapped(root, { stage: !namedPaths })
  return commitVersion(root, message, commitOptions(namedPaths))
}

/** The last save that a commit's output names. */
function saveIn({ ok, out }: KelmResult): ProjectRuntime['lastSave'] {
  const plain = out.replace(/\x1b\[[\d;]*m/g, '')
  const signature = [...plain.matchAll(/Signature\s*:\s*([0-9a-f]{64})/g)].at(-1)?.[1]
  const number = [...plain.matchAll(/Revision\s*:\s*(\d+)/g)].at(-1)?.[1]
  return ok && signature ? { number: Number(number ?? 0), signature } : undefined
}

async function afterSave(root: string, project: ProjectRuntime, vault: Vault, startedAt: number): Promise<void> {
  await queueStickyTags(root, project.lastParts).catch(() => {})
  saved.tell(root, project.lastParts ?? 1)
  // Before the push, which may move the copy on.
  project.versionCount = project.lastSave?.number ?? (project.versionCount ?? 0) + 1
  const push = vault.reachable
    ? await autoPush(root, project, startedAt - 1000)
    : { ok: !vault.auto, out: vault.auto ? 'the vault is not reachable from here' : '' }
  if (push.conflicted) return
  project.pushPending = vault.auto && !push.ok
  if (project.pushPending) pushOwed.tell(root)
  else {
    project.retryTries = 0
    delete project.retryAt
  }
  if (vault.published) markUnpushed(root, vault.auto && push.ok ? null : startedAt - 1000)
  project.lastVersionAt = Date.now()
  project.status = 'ready'
  if (project.pushPending) project.detail = await pushFailDetail(root, push.out)
  else delete project.detail
  nothingWaits(root)
}

async function afterNoSave(
  root: string,
  project: ProjectRuntime,
  staged: KelmResult,
  commit: KelmResult,
): Promise<void> {
  if (engineSaid(commit.out, 'nothing to save')) {
    // Nothing was staged because staging failed: that is no "nothing to save".
    if (!staged.ok) return fail(project, couldNotSave(staged))
    project.status = 'ready'
    if (!project.pushPending) delete project.detail
    return nothingWaits(root)
  }
  fail(project, await commitFailDetail(root, commit.out))
}

function couldNotSave({ out }: KelmResult): string {
  return `could not save: ${lastLine(out, 200)}`
}

function fail(project: ProjectRuntime, detail: string): void {
  project.status = 'error'
  project.detail = detail
}
