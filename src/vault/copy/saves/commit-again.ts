import { kelm } from '../../engine/kelm.ts'
import type { CommitRun, SaveMade } from '../../engine/output/commit-output.ts'
import { isListable, withPathList } from '../../engine/path-args.ts'
import { type StageRun, stageAll, stageRun, unstageAll } from '../../engine/stage.ts'
import { LONG_WORK_MS } from '../../engine/time-limits.ts'
import { hereElseOnVault } from '../../history/here-else-on-vault.ts'
import { readPositionNow } from '../../history/position.ts'
import { underNamed } from '../../rules/path-in-project.ts'
import { tellNext } from '../../turns/left-behind.ts'
import type { ProjectRuntime } from '../../turns/runtime.ts'
import { holdSwapped } from '../clashes/beside/held-out-of-saves.ts'
import { detectConflict } from '../clashes/merging/detect-conflict.ts'
import { carryEdits } from '../transfer/carry-edits.ts'
import { commitVersion } from './commit/commit.ts'
import { withFilesOfNow } from './commit/rewound-files.ts'
import type { CycleOutcome } from './cycle-outcome.ts'
import { refuseMassDelete } from './mass-delete.ts'
import { type SaveMessage, saveMessage } from './save-message.ts'

/** Goes on where a commit met something that can be got over. */
export async function commitAgain(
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

/** The answer of a commit that may have been made in parts. */
export type Commit = CommitRun & { parts?: number; aside?: string | undefined }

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

export async function saveHere(root: string): Promise<SaveMade | undefined> {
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

/** Known names spare the engine the reading of the whole folder. Named paths are staged by their commit. */
export async function stageChanges(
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

/** What a save is to take. */
export type ToSave = {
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
