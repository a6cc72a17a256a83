import { notRun } from '../../engine/kelm-result.ts'
import { pushRun } from '../../engine/output/push-output.ts'
import { tellTreeChanged } from '../../engine/tree-changes.ts'
import { hasDot } from '../../engine/vault-paths.ts'
import { formerPlaces } from '../../history/project-status.ts'
import { forgetHeldBack } from '../../never-share/held-back.ts'
import { projectsNow } from '../../projects/projects-file.ts'
import { markUnpushed } from '../../projects/push-records.ts'
import { vaultReachable } from '../../projects/wait-for-cloud.ts'
import { queueStickyTags } from '../../tags/sticky-tags.ts'
import { inTurn, type NotHad } from '../../turns/holding-copy.ts'
import type { ProjectRuntime } from '../../turns/runtime.ts'
import { underSaveLock } from '../../turns/save-lock.ts'
import { mendBlanked } from '../clashes/beside/mend-blanked.ts'
import { holdSwapped } from '../clashes/beside/swapped-edits.ts'
import { detectConflict, type WaitingClash } from '../clashes/merging/detect-conflict.ts'
import { autoPush } from '../transfer/auto-push.ts'
import { pushFailDetail } from '../transfer/push-failure.ts'
import type { PushResult } from '../transfer/push-with-merge.ts'
import { syncOnce } from '../transfer/sync-once.ts'
import { commitVersion } from './commit/commit.ts'
import { commitFailDetail } from './commit/commit-words.ts'
import { commitMaybeInParts } from './commit/save-parts.ts'
import { type Commit, commitAgain } from './commit-again.ts'
import { refuseMassDelete } from './mass-delete.ts'
import { noteReadWhole, nothingWaits } from './quiet-time.ts'
import { pushOwed, saved } from './save-events.ts'
import { type SaveMessage, saveMessage } from './save-message.ts'
import { type CycleOutcome, couldNotSave, failed, isAllSaved, noteOutcome } from './save-outcome.ts'
import { stageChanges, type ToSave } from './stage-changes.ts'

/** One save of the changed names, or of everything (no names), once nobody else has the copy. */
export function versionCycle(
  root: string,
  names: readonly string[] | null,
  message: SaveMessage,
  waitMs = 0,
): Promise<CycleOutcome | NotHad> {
  const toSave = { names, message }
  return inTurn(root, project => underSaveLock(root, () => versionCycleHeld(root, project, toSave)), waitMs)
}

/** One save from its first step to its last. What it came to also stands in the project's runtime record. */
export async function versionCycleHeld(root: string, project: ProjectRuntime, toSave: ToSave): Promise<CycleOutcome> {
  const { namedPaths } = toSave
  const save = async (): Promise<CycleOutcome> => {
    if (!hasDot(root)) return failed('folder is not reachable right now, so versioning is paused. Nothing was deleted.')
    await mendBlanked(root)
    const startedAt = Date.now()
    const vault = await vaultOf(root)
    const { merged, clash } = await getOthersSaves(root, project, vault)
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
    const { unheld } = staged
    if (commit.ok) return { outcome: 'saved', unheld, ...(await sendSave(root, project, vault, startedAt, commit)) }
    if (commit.noSave !== 'nothing new') return failed(await commitFailDetail(root, commit))
    // Nothing was staged because staging failed: that is no "nothing to save".
    return staged.ok ? { outcome: 'nothing', unheld } : couldNotSave(staged)
  }

  forgetHeldBack(root)
  const outcome = await save().catch((error: Error) => failed(`could not save: ${error.message}`))
  noteOutcome(project, outcome)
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
  return { published, auto, reachable: auto && (await vaultReachable(root)) }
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

/** The words of a save go to the cloud, and the save itself where the project wants that. */
async function sendSave(root: string, project: ProjectRuntime, vault: Vault, startedAt: number, commit: Commit) {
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
