import { eventList } from '../../../base/event-list.ts'
import { notRun } from '../../engine/kelm-result.ts'
import { pushRun } from '../../engine/output/push-output.ts'
import { tellTreeChanged } from '../../engine/tree-changes.ts'
import { hasDot } from '../../engine/vault-paths.ts'
import { formerPlaces } from '../../history/project-status.ts'
import { isPublished, recordAt, sendsBySelf } from '../../projects/projects-file.ts'
import { markUnpushed } from '../../projects/push-records.ts'
import { vaultAnswersSoon } from '../../projects/wait-for-cloud.ts'
import { inTurn, type NotHad, underSaveLock } from '../../turns/holding-copy.ts'
import { tellNext } from '../../turns/left-behind.ts'
import { type ProjectRuntime, runtimeOf } from '../../turns/runtime.ts'
import { holdSwapped } from '../clashes/beside/held-out-of-saves.ts'
import { mendBlanked } from '../clashes/beside/mend-blanked.ts'
import { keepCarriedApart } from '../clashes/merging/carried-clashes.ts'
import { detectConflict, type WaitingClash } from '../clashes/merging/detect-conflict.ts'
import { autoPush } from '../transfer/auto-push.ts'
import { pushFailDetail, UPLOADS_LATER } from '../transfer/push-failure.ts'
import type { PushResult } from '../transfer/push-with-merge.ts'
import { syncOnce } from '../transfer/sync-once.ts'
import { commitVersion } from './commit/commit.ts'
import { commitFailDetail } from './commit/commit-refusal.ts'
import { forgetHeldBack } from './commit/held-back.ts'
import { commitMaybeInParts } from './commit/save-parts.ts'
import { type Commit, commitAgain, saveHere, stageChanges, type ToSave } from './commit-again.ts'
import { type CycleOutcome, couldNotSave, failed, isAllSaved, noteOutcome, notePush } from './cycle-outcome.ts'
import { refuseMassDelete } from './mass-delete.ts'
import { noteReadWhole, nothingWaits } from './quiet-time.ts'
import { type SaveMessage, saveMessage } from './save-message.ts'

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
  if (typeof saved === 'string') return saved
  if (saved.outcome === 'saved' && saved.aside) tellNext(root, saved.aside)
  return sendMade(root, saved)
}

/** One save from its first step to its last. What it came to also stands in the project's runtime record. */
export async function versionCycleHeld(root: string, project: ProjectRuntime, toSave: ToSave): Promise<CycleOutcome> {
  forgetHeldBack(root)
  const saving = makeSave(root, project, toSave)
  const outcome = await saving.catch((error: Error) => failed(`could not save: ${error.message}`))
  noteOutcome(root, project, outcome)
  if (isAllSaved(outcome)) nothingWaits(root)
  if (isAllSaved(outcome) && !toSave.names?.length && !toSave.namedPaths) noteReadWhole(root)
  if (outcome.outcome !== 'nothing') tellTreeChanged(root)
  return outcome
}

async function makeSave(root: string, project: ProjectRuntime, toSave: ToSave): Promise<CycleOutcome> {
  const { namedPaths } = toSave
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
  // Nothing was staged because staging failed: that is no "nothing to save".
  if (commit.noSave === 'nothing new') return staged.ok ? { outcome: 'nothing', unsavable } : couldNotSave(staged)
  if (!commit.ok) return failed(await commitFailDetail(root, commit))
  if ((await keepCarriedApart(root, project)).found === 'kept') commit.save = await saveHere(root)
  return { outcome: 'saved', unsavable, ...noteMade(root, project, vault, startedAt, commit) }
}

/** Whether the project sends its saves to the cloud by itself, and could do so now. */
type Vault = { auto: boolean; reachable: boolean }

async function vaultOf(root: string): Promise<Vault> {
  const auto = sendsBySelf(root)
  return { auto, reachable: auto && (await vaultAnswersSoon(root)) }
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

function tellPart(root: string, project: ProjectRuntime) {
  return (part: number, of: number) => {
    project.detail = `saving part ${part} of ${of}`
    tellTreeChanged(root)
  }
}

/** Tells of a save that was made, and whether it is to be sent at once. */
function noteMade(root: string, project: ProjectRuntime, vault: Vault, startedAt: number, commit: Commit) {
  const { parts = 1, save, aside } = commit
  saved.tell(root, save?.number)
  project.versionCount = save?.number ?? (project.versionCount ?? 0) + 1
  if (isPublished(root)) markUnpushed(root, startedAt - 1000)
  const made = { save, parts, aside, toSend: vault.reachable }
  if (!vault.auto || vault.reachable) return made
  pushOwed.tell(root)
  return { ...made, notSent: UPLOADS_LATER }
}

/** Sends a save that was just made where the project does so by itself. The caller has the copy no more: others save. */
export async function sendMade(root: string, cycle: CycleOutcome): Promise<CycleOutcome> {
  // Somebody may have disconnected the project during the save, or want to send by hand.
  if (cycle.outcome !== 'saved' || !cycle.toSend || !sendsBySelf(root)) return cycle
  const project = runtimeOf(root)
  const push = await autoPush(root, project).catch((error): PushResult => pushRun(notRun(error)))
  const { clash } = push
  const notSent = push.ok || clash ? undefined : await pushFailDetail(root, push).catch(() => UPLOADS_LATER)
  if (notSent !== undefined) pushOwed.tell(root)
  // Whoever saved meanwhile, and too late for this push, has noted why theirs waits.
  const isSavedSince = push.ok && recordAt(root)?.unpushedAt !== undefined
  if (!clash && !isSavedSince) notePush(project, notSent)
  tellTreeChanged(root)
  return { ...cycle, clash, notSent }
}

/** A save was made by itself or asked for. It has no number when the engine did not tell it. */
export const saved = eventList<[root: string, number: number | undefined]>()

/** An automatic push did not go through: whoever follows the project tries again. */
export const pushOwed = eventList<[root: string]>()
