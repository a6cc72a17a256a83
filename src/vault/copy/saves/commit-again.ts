import { kelmTransfer } from '../../engine/kelm-transfer.ts'
import type { CommitRun } from '../../engine/output/commit-output.ts'
import { unstageAll } from '../../engine/stage.ts'
import { readPositionNow } from '../../history/position.ts'
import type { ProjectRuntime } from '../../turns/runtime.ts'
import { holdSwapped } from '../clashes/beside/swapped-edits.ts'
import { detectConflict } from '../clashes/merging/detect-conflict.ts'
import { commitVersion } from './commit/commit.ts'
import { keepRewound, putBackRewound } from './commit/rewound-files.ts'
import { secretInTheWay } from './commit/secret-in-the-way.ts'
import { refuseMassDelete } from './mass-delete.ts'
import { saveMessage } from './save-message.ts'
import type { CycleOutcome } from './save-outcome.ts'
import { stageChanges, type ToSave } from './stage-changes.ts'

/** The answer of a commit that may have been made in parts. */
export type Commit = CommitRun & { parts?: number }

/** Goes on where a commit met something that can be got over; the first answer stands where nothing can. */
export async function commitAgain(
  root: string,
  project: ProjectRuntime,
  toSave: ToSave,
  first: Commit,
): Promise<Commit | CycleOutcome> {
  const again =
    first.noSave === 'branch moved on'
      ? await commitOverTip(root, project, toSave, first)
      : first.noSave === 'files clash'
        ? await commitPastClash(root, project, toSave)
        : first
  return again === first || 'outcome' in again ? again : { ...again, parts: (first.parts ?? 0) + 1 }
}

/**
 * The copy stands behind its branch: moves it to the branch's newest save with the person's files as they are, and
 * saves them over that. When the move fails, the first commit's failure stands.
 */
async function commitOverTip(
  root: string,
  project: ProjectRuntime,
  toSave: ToSave,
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
  // What came after the save that the copy stood on counts as deleted only now.
  return commitAsItIs(root, toSave, toSave.yes || toSave.namedPaths !== undefined)
}

/** A merge waited here. Once its clash is kept side by side, the save that does so has taken what was staged. */
async function commitPastClash(root: string, project: ProjectRuntime, toSave: ToSave): Promise<Commit | CycleOutcome> {
  const clash = await detectConflict(root, project)
  if (clash.found === 'waiting') return { outcome: 'clash', clash }
  const rest = await commitAsItIs(root, toSave, true)
  if ('outcome' in rest || clash.found !== 'kept' || rest.noSave !== 'nothing new') return rest
  const position = await readPositionNow(root)
  if (!position) return rest
  return { ok: true, out: '', save: { number: position.revisionNumber, signature: position.revision } }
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
