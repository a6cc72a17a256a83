import { eventList } from '../../../base/event-list.ts'
import { lastLine } from '../../../base/texts.ts'
import { underNamed } from '../../engine/copy-status.ts'
import { kelm } from '../../engine/kelm.ts'
import { type KelmResult, notRun } from '../../engine/kelm-result.ts'
import type { CommitRun, SaveMade } from '../../engine/output/commit-output.ts'
import { pushRun } from '../../engine/output/push-output.ts'
import type { Unsavable } from '../../engine/output/unsavable.ts'
import { isListable, withPathList } from '../../engine/path-args.ts'
import { type StageRun, stageAll, stageRun, unstageAll } from '../../engine/stage.ts'
import { LONG_WORK_MS } from '../../engine/time-limits.ts'
import { tellTreeChanged } from '../../engine/tree-changes.ts'
import { hasDot } from '../../engine/vault-paths.ts'
import { hereElseOnVault } from '../../history/here-else-on-vault.ts'
import { readPositionNow } from '../../history/position.ts'
import { formerPlaces } from '../../history/project-status.ts'
import { projectsNow } from '../../projects/projects-file.ts'
import { markUnpushed } from '../../projects/push-records.ts'
import { vaultAnswersSoon } from '../../projects/wait-for-cloud.ts'
import { inTurn, type NotHad, underSaveLock } from '../../turns/holding-copy.ts'
import { tellNext } from '../../turns/left-behind.ts'
import { noteStatus, type ProjectRuntime } from '../../turns/runtime.ts'
import { holdSwapped } from '../clashes/beside/held-out-of-saves.ts'
import { mendBlanked } from '../clashes/beside/mend-blanked.ts'
import { keepCarriedApart } from '../clashes/merging/carried-clashes.ts'
import { detectConflict, type WaitingClash } from '../clashes/merging/detect-conflict.ts'
import { autoPush } from '../transfer/auto-push.ts'
import { carryEdits } from '../transfer/carry-edits.ts'
import { pushFailDetail, UPLOADS_LATER } from '../transfer/push-failure.ts'
import type { PushResult } from '../transfer/push-with-merge.ts'
import { syncOnce } from '../transfer/sync-once.ts'
import { commitVersion } from './commit/commit.ts'
import { commitFailDetail } from './commit/commit-refusal.ts'
import { forgetHeldBack } from './commit/hold-private-keys.ts'
import { withFilesOfNow } from './commit/rewound-files.ts'
import { commitMaybeInParts } from './commit/save-parts.ts'
import { type MassDeleteRefused, massDeleteWords, refuseMassDelete } from './mass-delete.ts'
import { noteReadWhole, nothingWaits } from './quiet-time.ts'
import { type SaveMessage, saveMessage } from './save-message.ts'

/** What a save is to take. */
type ToSave = {
  message: SaveMessage
  /** What changed, when that is known. */
  names?: readonly string[] | null
  /** Project paths: only these are saved. */
  namedPaths?: readonly string[] | undefined
  /** Those of them that leave the project. */
  leaving?: readonly string[] | undefined
  /** The person said yes to a save that deletes a great many files. */
  yes?: boolean | undefined
  /** The person knows that this copy stands on an older save, and that this one takes back what came since. */
  takesBack?: boolean | undefined
}

/** What a version cycle came to. */
export type CycleOutcome =
  | {
      outcome: 'saved'
      /** The save, or the last of several; absent when the engine did not name it. */
      save?: SaveMade | undefined
      /** Into how many saves it was cut. */
      parts: number
      unsavable: Unsavable[]
      /** Why a push that the project wants did not go through. */
      notSent?: string | undefined
      /** What the push after it met. */
      clash?: WaitingClash | undefined
      /** Tells where files went that were in the way as the copy came up to its newest save. */
      aside?: string | undefined
    }
  | { outcome: 'nothing'; unsavable: Unsavable[] }
  | MassDeleteRefused
  /** Nothing was saved before the clash is settled. */
  | { outcome: 'clash'; clash: WaitingClash }
  | { outcome: 'failed'; error: string }

/**
 * One save of the changed names, of everything (no names) or only of some paths, once nobody else has the copy. Nobody waits
 * for its answer.
 */
export async function versionCycle(
  root: string,
  names: readonly string[] | null,
  message: SaveMessage,
  waitMs = 0,
  namedPaths?: readonly string[],
): Promise<CycleOutcome | NotHad> {
  const toSave = { names, message, namedPaths }
  const step = (project: ProjectRuntime) => underSaveLock(root, () => versionCycleHeld(root, project, toSave))
  const saved = await inTurn(root, step, waitMs)
  if (typeof saved === 'object' && saved.outcome === 'saved' && saved.aside) tellNext(root, saved.aside)
  return saved
}

/** One save from its first step to its last. What it came to also stands in the project's runtime record. */
export async function versionCycleHeld(root: string, project: ProjectRuntime, toSave: ToSave): Promise<CycleOutcome> {
  const { namedPaths } = toSave
  const save = async (): Promise<CycleOutcome> => {
    if (!hasDot(root)) return failed('folder is not reachable right now, so versioning is paused. Nothing was deleted.')
    await mendBlanked(root)
    const startedAt = Date.now()
    const vault = await vaultOf(root)
    // Getting them would move the copy off the save that it is to be as.
    const { merged, clash } = toSave.takesBack ? { merged: false } : await getOthersSaves(root, project, vault)
    if (clash) return { outcome: 'clash', clash }

    const staged = await stageChanges(root, toSave)
    if (!staged.ok && staged.lacksPiece) return couldNotSave(staged)
    const refused = toSave.yes || merged ? undefined : await refuseMassDelete(root, staged, namedPaths)
    if (refused) return refused
    await holdSwapped(root, { stage: !namedPaths })

    const paths = namedPaths && [...namedPaths, ...(await formerPlaces(root, namedPaths))]
    const message = await saveMessage(root, toSave.message, staged)
    const first =
      merged || paths
        ? await commitVersion(root, message, { offline: true, paths, leaving: toSave.leaving })
        : await commitMaybeInParts(root, message, staged.files, tellPart(root, project))
    const commit = await commitAgain(root, project, { ...toSave, namedPaths: paths }, first)
    if ('outcome' in commit) return commit
    const { unsavable } = staged
    const apart = commit.ok && (await keepCarriedApart(root, project)).found === 'kept'
    if (apart) commit.save = await saveHere(root)
    if (commit.ok) return { outcome: 'saved', unsavable, ...(await sendSave(root, project, vault, startedAt, commit)) }
    if (commit.noSave !== 'nothing new') return failed(await commitFailDetail(root, commit))
    // Nothing was staged because staging failed: that is no "nothing to save".
    return staged.ok ? { outcome: 'nothing', unsavable } : couldNotSave(staged)
  }

  forgetHeldBack(root)
  const outcome = await save().catch((error: Error) => failed(`could not save: ${error.message}`))
  noteOutcome(root, project, outcome)
  if (isAllSaved(outcome)) nothingWaits(root)
  if (isAllSaved(outcome) && !toSave.names?.length && !namedPaths) noteReadWhole(root)
  if (outcome.outcome !== 'nothing') tellTreeChanged(root)
  return outcome
}

/** Whether the project has a cloud copy, sends its saves there by itself, and could do so now. */
type Vault = { published: boolean; auto: boolean; reachable: boolean }

async function vaultOf(root: string): Promise<Vault> {
  const record = projectsNow().projects.find(one => one.path === root)
  const published = record?.vaultAt !== undefined
  const auto = published && record.autoPush === true
  return { published, auto, reachable: auto && (await vaultAnswersSoon(root)) }
}

/** A project that sends its saves by itself takes those of others in first. */
async function getOthersSaves(
  root: string,
  project: ProjectRuntime,
  { reachable }: Vault,
): Promise<{ merged: boolean; clash?: WaitingClash }> {
  if (!reachable) return { merged: false }
  const { ok, merged, mayHaveClashed } = await syncOnce(root)
  const clash = merged || (!ok && mayHaveClashed) ? await detectConflict(root, project) : undefined
  return clash?.found === 'waiting' ? { merged, clash } : { merged }
}

/** Known names spare the engine the reading of the whole folder. Named paths are staged by their commit. */
async function stageChanges(
  root: string,
  { names, namedPaths }: Pick<ToSave, 'names' | 'namedPaths'>,
): Promise<StageRun> {
  if (namedPaths) return stageRun({ ok: true, out: '' })
  const scan = () => hereElseOnVault(root, offline => stageAll(root, offline))
  if (!names?.length || !names.every(isListable)) return scan()
  const run = (...args: string[]) =>
    hereElseOnVault(root, offline => kelm(root, args, { offline, timeoutMs: LONG_WORK_MS }))
  const known = await withPathList(names, list => run('dirty', '--targets', list))
  return known.ok ? stageRun(await run('stage', '.')) : scan()
}

function tellPart(root: string, project: ProjectRuntime) {
  return (part: number, of: number) => {
    project.detail = `saving part ${part} of ${of}`
    tellTreeChanged(root)
  }
}

/** The answer of a commit that may have been made in parts. */
type Commit = CommitRun & { parts?: number; aside?: string | undefined }

/** Goes on where a commit met something that can be got over. */
async function commitAgain(
  root: string,
  project: ProjectRuntime,
  toSave: ToSave,
  first: Commit,
): Promise<Commit | CycleOutcome> {
  const again =
    first.noSave === 'branch moved on'
      ? await commitOverTip(root, toSave)
      : first.noSave === 'files clash'
        ? await commitPastClash(root, project, toSave)
        : first
  return again === first || 'outcome' in again ? again : { ...again, parts: (first.parts ?? 0) + 1 }
}

/**
 * The copy stands behind its branch: moves it to the branch's newest save, and saves over that. The person's own edits
 * alone go along, unless all that came since is to be as it is in the folder.
 */
async function commitOverTip(root: string, toSave: ToSave): Promise<Commit | CycleOutcome> {
  await unstageAll(root)
  const { namedPaths, leaving, takesBack } = toSave
  const mayClash = namedPaths ? underNamed(namedPaths) : () => true
  const carried = await (takesBack
    ? withFilesOfNow(root, () => carryEdits(root, { asTheyAre: true }))
    : carryEdits(root, { mayClash, leaving }))
  // What came after the save that the copy stood on counts as deleted only now.
  const saved = await commitAsItIs(root, toSave, toSave.yes || !takesBack)
  if (carried?.aside === undefined) return saved
  if (!('outcome' in saved) && saved.ok) return { ...saved, aside: carried.aside }
  tellNext(root, carried.aside)
  return saved
}

/** A merge waited here. Once its clash is kept side by side, the save that does so has taken what was staged. */
async function commitPastClash(root: string, project: ProjectRuntime, toSave: ToSave): Promise<Commit | CycleOutcome> {
  const clash = await detectConflict(root, project)
  if (clash.found === 'waiting') {
    await unstageAll(root)
    return { outcome: 'clash', clash }
  }
  const rest = await commitAsItIs(root, toSave, true)
  if ('outcome' in rest || clash.found !== 'kept' || rest.noSave !== 'nothing new') return rest
  const save = await saveHere(root)
  return save ? { ok: true, out: '', save } : rest
}

async function saveHere(root: string): Promise<SaveMade | undefined> {
  const position = await readPositionNow(root)
  return position ? { number: position.revisionNumber, signature: position.revision } : undefined
}

/** Stages the folder as it is now, and saves that. */
async function commitAsItIs(
  root: string,
  { message, namedPaths, leaving }: ToSave,
  mayDelete: boolean,
): Promise<Commit | CycleOutcome> {
  const staged = await stageChanges(root, { namedPaths })
  const refused = mayDelete ? undefined : await refuseMassDelete(root, staged)
  if (refused) return refused
  await holdSwapped(root, { stage: !namedPaths })
  return commitVersion(root, await saveMessage(root, message, staged), { offline: true, paths: namedPaths, leaving })
}

/** The words of a save go to the cloud, and the save itself where the project wants that. */
async function sendSave(root: string, project: ProjectRuntime, vault: Vault, startedAt: number, commit: Commit) {
  const { parts = 1, save, aside } = commit
  saved.tell(root, save?.number)
  // Before the push, which may move the copy on.
  project.versionCount = save?.number ?? (project.versionCount ?? 0) + 1
  const push: PushResult | undefined = vault.reachable
    ? await autoPush(root, project, startedAt - 1000).catch(error => pushRun(notRun(error)))
    : undefined
  if (push?.clash) return { save, parts, clash: push.clash, aside }
  if (vault.published) markUnpushed(root, push?.ok ? null : startedAt - 1000)
  if (!vault.auto || push?.ok) return { save, parts, aside }
  pushOwed.tell(root)
  return { save, parts, aside, notSent: push ? await pushFailDetail(root, push) : UPLOADS_LATER }
}

/** A save was made by itself or asked for. It has no number when the engine did not tell it. */
export const saved = eventList<[root: string, number: number | undefined]>()

/** An automatic push did not go through: whoever follows the project tries again. */
export const pushOwed = eventList<[root: string]>()

export function failed(error: string): CycleOutcome {
  return { outcome: 'failed', error }
}

function couldNotSave({ out }: KelmResult): CycleOutcome {
  return failed(`could not save: ${lastLine(out, 200)}`)
}

/** Whether every change is saved and no clash waits. */
export function isAllSaved(cycle: CycleOutcome): boolean {
  return cycle.outcome === 'nothing' || (cycle.outcome === 'saved' && !cycle.clash)
}

/** Leaves what a cycle came to in the project's runtime record, for whoever shows the project. */
export function noteOutcome(root: string, project: ProjectRuntime, cycle: CycleOutcome): void {
  const { outcome } = cycle
  const isSaved = outcome === 'saved'
  project.lastSave = isSaved ? cycle.save : undefined
  project.lastParts = isSaved && cycle.parts > 1 ? cycle.parts : undefined
  project.unsavable = isSaved || outcome === 'nothing' ? cycle.unsavable : undefined
  project.refusal = outcome === 'refused' ? { code: 'mass_delete', deleting: cycle.deleting, of: cycle.of } : undefined
  if (isSaved && !cycle.clash) notePush(project, cycle.notSent)
  if (isAllSaved(cycle)) noteStatus(project, 'ready', project.pushPending ? project.detail : undefined)
  else if (outcome === 'failed') noteStatus(project, 'error', cycle.error)
  else if (outcome === 'refused') noteStatus(project, 'error', massDeleteWords(root, cycle.deleting, cycle.of))
}

function notePush(project: ProjectRuntime, notSent: string | undefined): void {
  project.lastVersionAt = Date.now()
  project.pushPending = notSent !== undefined
  if (notSent !== undefined) {
    project.detail = notSent
    return
  }
  project.retryTries = 0
  delete project.retryAt
}
