import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { lastLine } from '../../../base/last-line.ts'
import { lstatAt } from '../../../base/stat-at.ts'
import { tellTreeChanged } from '../../engine/buses.ts'
import type { CommitRun } from '../../engine/commit-output.ts'
import { copyStatus } from '../../engine/copy-status.ts'
import { kelm, LONG_WORK_MS } from '../../engine/kelm.ts'
import { type KelmResult, notRun } from '../../engine/kelm-result.ts'
import { kelmTransfer } from '../../engine/kelm-transfer.ts'
import { isListable, withPathList } from '../../engine/path-list.ts'
import { pushRun } from '../../engine/push-output.ts'
import { type StageRun, stageAll, stageRun } from '../../engine/stage-all.ts'
import { syncRun } from '../../engine/sync-output.ts'
import { hasDot } from '../../engine/vault-paths.ts'
import { hereElseOnVault } from '../../history/here-else-on-vault.ts'
import { readPositionNow } from '../../history/position.ts'
import { formerPlaces } from '../../history/unsaved-here.ts'
import { forgetHeldBack } from '../../never-share/held-back.ts'
import { projectsNow } from '../../projects/projects-file.ts'
import { markUnpushed } from '../../projects/push-records.ts'
import { vaultReachable } from '../../projects/reachability.ts'
import { queueStickyTags } from '../../tags/sticky-tags.ts'
import type { ProjectRuntime } from '../../turns/runtime.ts'
import { detectConflict } from '../merging/detect-conflict.ts'
import { heldOutOfSaves } from '../record/held-out-of-saves.ts'
import { mendBlanked } from '../record/mend-blanked.ts'
import { holdSwapped } from '../record/swapped-edits.ts'
import { commitVersion } from '../saving/commit.ts'
import { commitFailDetail } from '../saving/commit-words.ts'
import { keepRewound, putBackRewound } from '../saving/rewound-files.ts'
import { commitMaybeInParts } from '../saving/save-parts.ts'
import { secretInTheWay } from '../saving/secret-in-the-way.ts'
import { autoPush } from '../transfer/auto-push.ts'
import type { PushResult } from '../transfer/push-with-merge.ts'
import { pushFailDetail } from '../transfer/push-words.ts'
import { syncOnce } from '../transfer/sync-once.ts'
import { pushOwed, saved } from './cycle-events.ts'
import { type CycleOutcome, isAllSaved, noteOutcome } from './cycle-outcome.ts'
import { massDelete } from './mass-delete.ts'
import { noteReadWhole, nothingWaits } from './quiet-time.ts'

/** The words of a save, or what makes them of the number of files in it, as far as that is known. */
export type SaveMessage = string | ((files: number | undefined) => string)

type Cycle = {
  message: SaveMessage
  /** What changed, when that is known. */
  names?: readonly string[] | null
  /** Project paths: only these are saved. */
  namedPaths?: readonly string[] | undefined
  /** The person said yes to a save that deletes a great many files. */
  yes?: boolean | undefined
}

/** The version cycle itself. The caller holds the copy. */
export async function versionCycleHeld(root: string, project: ProjectRuntime, cycle: Cycle): Promise<CycleOutcome> {
  forgetHeldBack(root)
  const outcome = await saveAll(root, project, cycle)
  noteOutcome(project, outcome)
  if (isAllSaved(outcome)) {
    nothingWaits(root)
    if (!cycle.names?.length && !cycle.namedPaths) noteReadWhole(root)
  }
  if (outcome.outcome !== 'nothing') tellTreeChanged(root)
  return outcome
}

async function saveAll(root: string, project: ProjectRuntime, cycle: Cycle): Promise<CycleOutcome> {
  if (!existsSync(root) || !hasDot(root))
    return failed('folder is not reachable right now, so versioning is paused. Nothing was deleted.')
  try {
    await mendBlanked(root)
    return await syncStageAndSave(root, project, cycle)
  } catch (error) {
    return failed(`could not save: ${(error as Error).message}`)
  }
}

function failed(error: string): CycleOutcome {
  return { outcome: 'failed', error }
}

async function syncStageAndSave(root: string, project: ProjectRuntime, asked: Cycle): Promise<CycleOutcome> {
  const startedAt = Date.now()
  const vault = await vaultOf(root)
  const sync = vault.reachable ? await syncOnce(root) : syncRun({ ok: true, out: '' })
  const mayClash = sync.merged || (!sync.ok && sync.mayHaveClashed)
  const clash = mayClash ? await detectConflict(root, project) : undefined
  if (clash?.found === 'waiting') return { outcome: 'clash', clash }

  const staged = await stageChanges(root, asked)
  if (!staged.ok && staged.lacksPiece) return failed(couldNotSave(staged))
  const refused = asked.yes || sync.merged ? undefined : await refuseMassDelete(root, asked, staged)
  if (refused) return refused

  const cycle = await withFormerPlaces(root, asked)
  await holdSwapped(root, { stage: !cycle.namedPaths })
  const first = await commitOnce(root, project, cycle, sync.merged, staged)
  const commit = await commitPast(root, project, cycle, first)
  if ('outcome' in commit) return commit
  const { unheld } = staged
  if (commit.ok) return { outcome: 'saved', unheld, ...(await afterSave(root, project, vault, startedAt, commit)) }
  if (commit.noSave !== 'nothing new') return failed(await commitFailDetail(root, commit))
  // Nothing was staged because staging failed: that is no "nothing to save".
  return staged.ok ? { outcome: 'nothing', unheld } : failed(couldNotSave(staged))
}

/** Whether the project has a cloud copy, sends its saves there by itself, and could do so now. */
type Vault = { published: boolean; auto: boolean; reachable: boolean }

async function vaultOf(root: string): Promise<Vault> {
  const record = projectsNow().projects.find(one => one.path === root)
  const published = record?.vaultAt !== undefined
  const auto = published && record.autoPush === true
  return { published, auto, reachable: auto && (await vaultReachable(root)) }
}

const NOT_STAGED = stageRun({ ok: true, out: '' })

/** Named paths are staged by their commit. Known names spare the engine the reading of the whole folder. */
async function stageChanges(root: string, { names, namedPaths }: Cycle): Promise<StageRun> {
  if (namedPaths) return NOT_STAGED
  const scan = () => hereElseOnVault(root, offline => stageAll(root, offline))
  if (!names?.length || !names.every(isListable)) return scan()
  const run = (...args: string[]) =>
    hereElseOnVault(root, offline => kelm(root, args, { offline, timeoutMs: LONG_WORK_MS }))
  const known = await withPathList(names, list => run('dirty', '--targets', list))
  return known.ok ? stageRun(await run('stage', '.')) : scan()
}

type Refusal = Extract<CycleOutcome, { outcome: 'refused' }>

async function refuseMassDelete(root: string, { namedPaths }: Cycle, staged: StageRun): Promise<Refusal | undefined> {
  const gone = namedPaths?.filter(path => !lstatAt(join(root, path))).length
  const refused = massDelete(root, gone ?? staged.deleted, staged.added)
  if (refused && !namedPaths) await unstageAll(root)
  return refused ? { outcome: 'refused', ...refused } : undefined
}

async function unstageAll(root: string): Promise<void> {
  await kelm(root, ['unstage', '.'], { offline: true })
}

async function withFormerPlaces(root: string, cycle: Cycle): Promise<Cycle> {
  const { namedPaths } = cycle
  return namedPaths ? { ...cycle, namedPaths: [...namedPaths, ...(await formerPlaces(root, namedPaths))] } : cycle
}

/** The answer of a commit that may have been made in parts. */
type Commit = CommitRun & { parts?: number }

async function commitOnce(
  root: string,
  project: ProjectRuntime,
  cycle: Cycle,
  merged: boolean,
  staged: StageRun,
): Promise<Commit> {
  if (merged || cycle.namedPaths) return commitStaged(root, cycle, staged)
  const message = await messageFor(root, cycle, staged)
  return commitMaybeInParts(root, message, staged.files, (part, of) => {
    project.detail = `saving part ${part} of ${of}`
    tellTreeChanged(root)
  })
}

async function commitStaged(root: string, cycle: Cycle, staged: StageRun): Promise<Commit> {
  const message = await messageFor(root, cycle, staged)
  return commitVersion(root, message, { offline: true, paths: cycle.namedPaths })
}

async function messageFor(root: string, { message }: Cycle, staged: StageRun): Promise<string> {
  if (typeof message === 'string') return message
  // What saves hold out was staged and counted, and is unstaged again.
  const isExact = (await heldOutOfSaves(root)).length === 0
  return message(isExact ? staged.files : (await copyStatus(root)).staged.length || undefined)
}

/** Goes on where a commit met something that can be got over; the first answer stands where nothing can. */
async function commitPast(
  root: string,
  project: ProjectRuntime,
  cycle: Cycle,
  first: Commit,
): Promise<Commit | CycleOutcome> {
  if (first.ok) return first
  const past =
    first.noSave === 'branch moved on'
      ? await commitOverTip(root, project, cycle, first)
      : first.noSave === 'files clash'
        ? await commitPastClash(root, project, cycle)
        : first
  return past === first || 'outcome' in past ? past : { ...past, parts: (first.parts ?? 0) + 1 }
}

/** A merge waited here. Once its clash is kept side by side, the save that does so has taken what was staged. */
async function commitPastClash(root: string, project: ProjectRuntime, cycle: Cycle): Promise<Commit | CycleOutcome> {
  const clash = await detectConflict(root, project)
  if (clash.found === 'waiting') return { outcome: 'clash', clash }
  const staged = await restage(root, cycle)
  await holdSwapped(root, { stage: !cycle.namedPaths })
  const rest = await commitStaged(root, cycle, staged)
  const isMade = clash.found === 'kept' && rest.noSave === 'nothing new'
  const position = isMade ? await readPositionNow(root) : null
  if (!position) return rest
  return { ok: true, out: '', save: { number: position.revisionNumber, signature: position.revision } }
}

async function restage(root: string, { namedPaths }: Cycle): Promise<StageRun> {
  return namedPaths ? NOT_STAGED : stageAll(root)
}

/**
 * The copy stands behind its branch: moves it to the branch's newest save with the person's files as they are, and
 * saves them over that. When the move fails, the first commit's failure stands.
 */
async function commitOverTip(
  root: string,
  project: ProjectRuntime,
  cycle: Cycle,
  first: Commit,
): Promise<Commit | CycleOutcome> {
  await unstageAll(root)
  const refused = (secret: string) => ({ ok: false, out: `Commit failed: ${secret}` })
  const secret = await secretInTheWay(root, 'tip')
  if (secret) return refused(secret)
  const aside = await keepRewound(root)
  const moved = await kelmTransfer(root, ['sync', '--forward-changes'])
  await putBackRewound(root, aside, moved.ok)
  if (!moved.ok) {
    const clash = await detectConflict(root, project, { markOnly: true })
    if (clash.found === 'waiting') return { outcome: 'clash', clash }
    const secretThere = await secretInTheWay(root, 'remote')
    return secretThere ? refused(secretThere) : first
  }
  const staged = await restage(root, cycle)
  // What came after the save that the copy stood on counts as deleted only now.
  const tooMuch = cycle.yes || cycle.namedPaths ? undefined : await refuseMassDelete(root, cycle, staged)
  if (tooMuch) return tooMuch
  await holdSwapped(root, { stage: !cycle.namedPaths })
  return commitStaged(root, cycle, staged)
}

/** What follows a save: its words go to the cloud, and the save itself where the project wants that. */
async function afterSave(root: string, project: ProjectRuntime, vault: Vault, startedAt: number, commit: Commit) {
  const { parts = 1, save } = commit
  await queueStickyTags(root, parts).catch(() => {})
  saved.tell(root, save?.number)
  // Before the push, which may move the copy on.
  project.versionCount = save?.number ?? (project.versionCount ?? 0) + 1
  const push: PushResult = vault.reachable
    ? await autoPush(root, project, startedAt - 1000).catch(error => pushRun(notRun(error)))
    : pushRun({ ok: !vault.auto, out: vault.auto ? 'the vault is not reachable from here' : '' })
  if (push.clash) return { save, parts, clash: push.clash }
  if (vault.published) markUnpushed(root, vault.auto && push.ok ? null : startedAt - 1000)
  if (!vault.auto || push.ok) return { save, parts }
  pushOwed.tell(root)
  return { save, parts, notSent: await pushFailDetail(root, push) }
}

function couldNotSave({ out }: KelmResult): string {
  return `could not save: ${lastLine(out, 200)}`
}
