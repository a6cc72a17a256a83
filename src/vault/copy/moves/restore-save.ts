import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { oneAtATime } from '../../../base/one-at-a-time.ts'
import { inSteps } from '../../../base/pause.ts'
import { refused } from '../../../base/refused.ts'
import { shellWord } from '../../../base/shell-word.ts'
import { firstFew } from '../../../base/texts.ts'
import { kelm } from '../../engine/kelm.ts'
import { heldOpenHere } from '../../engine/output/error-words.ts'
import { type SyncRun, syncRun } from '../../engine/output/sync-output.ts'
import { pathArg } from '../../engine/path-args.ts'
import { readPosition, refreshVersionCount } from '../../history/position.ts'
import type { Unsaved } from '../../history/project-status.ts'
import { unsavedHere } from '../../history/project-status.ts'
import { BAD_SAVE_ID, isSaveIdText } from '../../history/save-named.ts'
import { versionDiffQuiet } from '../../history/version-diff.ts'
import { inViewTest } from '../../history/view-rules-file.ts'
import { movingCopy } from '../../never-share/moving-copy.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { underNamed } from '../../rules/path-in-project.ts'
import { BUSY, holdingCopy } from '../../turns/holding-copy.ts'
import type { ProjectRuntime } from '../../turns/runtime.ts'
import { liveSwaps, readSwaps, shownFiles } from '../clashes/beside/swaps-record.ts'
import type { SetAsideRun } from '../files/set-aside.ts'
import { keepEditsAside, undoEdits } from '../files/undo-edits.ts'
import { refusalLine } from '../saves/commit/commit-refusal.ts'
import { unsettledWords } from '../standing/settled.ts'
import { awaitOurPush } from '../transfer/await-our-push.ts'
import { saveFirstWords } from '../transfer/files-in-the-way.ts'
import { pastObstacles } from '../transfer/past-obstacles.ts'

/** Deleted files come back by a run each, up to this many. */
const MOST_ONE_BY_ONE = 100

/** The operation that `restoreAsSave` and `restoreVersion` share: only one of them runs in a project. */
export const RESTORE_OF_A_SAVE = 'restore of a save'

export type VersionRestored = {
  ok: boolean
  error?: string
  /** Where the unsaved edits went that the restore wrote over. */
  setAside?: SetAsideRun
  /** Tells of files that the copy leaves out from now on, since this person's own have their places. */
  aside?: string
  keptNeverShare?: string[]
}

/** Takes a copy back to a save: its working files become that save's. */
export const restoreVersion = oneAtATime(RESTORE_OF_A_SAVE, restoreVersionOnce)

async function restoreVersionOnce(folder: string, save: string): Promise<VersionRestored> {
  if (!isSaveIdText(save)) return { ok: false, error: BAD_SAVE_ID }
  const root = resolve(folder)
  return movingCopy(root, () => restoreVersionRun(root, save))
}

async function restoreVersionRun(root: string, save: string): Promise<VersionRestored> {
  const superposed = superposedWords(root)
  if (superposed) return { ok: false, error: superposed }
  await awaitOurPush(root)
  // The engine would end the merge, with what its person has put together of both sides.
  const unsettled = await unsettledWords(root, { mayBeOlder: true })
  if (unsettled) return refused(unsettled)
  try {
    const restored = await holdingCopy(root, project => goBack(root, project, save), 0)
    return restored ?? { ok: false, error: BUSY }
  } catch (error) {
    return { ok: false, error: heldOpenHere(root, error) ?? `nothing was restored: ${(error as Error).message}` }
  }
}

async function goBack(root: string, project: ProjectRuntime, save: string): Promise<VersionRestored> {
  // One may have been shown since.
  const superposed = superposedWords(root)
  if (superposed) return { ok: false, error: superposed }
  const pull = await goAsPulled(root, save)
  const restored = await withoutEdits(root, save, pull.ok).catch(error => {
    if (!pull.ok) throw error
    return refused(`${BUT_FOR} what you changed: ${error.message}`)
  })
  if (restored.ok) project.lastVersionAt = Date.now()
  // The copy may have moved all the same.
  await refreshVersionCount(root)
  return { ...restored, ...(pull.aside && { aside: pull.aside }) }
}

/** How a refusal begins once the copy has moved. */
const BUT_FOR = 'the files are as at that save, but for'

async function withoutEdits(root: string, save: string, isThere: boolean): Promise<VersionRestored> {
  const unsaved = await unsavedInTheWay(root, save)
  return isThere && unsaved.length === 0 ? { ok: true } : goPastEdits(root, save, unsaved, isThere)
}

/**
 * The engine's own reset writes over what a person changes while it runs. A pull stops there. What lies in the way goes
 * aside with all other edits, and is told of with them.
 */
function goAsPulled(root: string, save: string): Promise<SyncRun & { aside?: string }> {
  return pastObstacles(root, () => goTo(root, save), { mayTell: false })
}

async function goTo(root: string, save: string, ...flags: string[]): Promise<SyncRun> {
  return syncRun(await kelm(root, ['sync', save, ...flags], { offline: !isPublished(root) }))
}

async function goPastEdits(
  root: string,
  save: string,
  unsaved: readonly string[],
  isThere: boolean,
): Promise<VersionRestored> {
  const { here, deleted } = await onDisk(root, unsaved)
  const aside = await undoEdits(root, here)
  const areMany = deleted.length > MOST_ONE_BY_ONE
  const failed: string[] = []
  for (const path of areMany ? [] : deleted)
    if (!(await kelm(root, ['reset', pathArg(path)], { offline: !isPublished(root) })).ok) failed.push(path)
  let run = isThere || areMany ? syncRun({ ok: true, out: '' }) : await goAsPulled(root, save)
  // What is staged or waits for a merge ends with the engine's reset, which also brings many files back in one run.
  if (areMany || (!run.ok && !run.edits)) run = await goTo(root, save, '--reset')
  const setAside = run.ok ? await keepEditsAside(root, aside.run) : aside.putBack()
  // One that the save has with another text came with the move.
  const notBack = run.ok ? failed.filter(path => !existsSync(join(root, path))) : []
  if (notBack.length > 0)
    return { ...refused(`${BUT_FOR} ${firstFew(notBack)}, which could not be brought back`), setAside }
  return {
    ok: run.ok,
    ...(run.ok ? {} : { error: (await saveFirstWords(root, run.edits)) ?? refusalLine(run.out, 'the reset') }),
    setAside,
  }
}

/** Versions shown here and copies beside a clash are in no save: the refusal when a restore would remove them. */
function superposedWords(root: string): string | undefined {
  const besideOf = (copies: string[] = []) => copies.filter(copy => existsSync(join(root, copy)))
  const shown = Object.entries(liveSwaps(root).paths).filter(([, swap]) => swap.at || besideOf(swap.beside).length > 0)
  const [first] = shown
  if (!first) return undefined
  const [path, { at, beside = [] }] = first
  const [what, it] = at
    ? ['another version swapped in here', 'it']
    : [`a copy beside it (${beside.join(', ')})`, 'that copy']
  const more = shown.length - 1
  const others = more > 0 ? ` (${more} more path${more === 1 ? '' : 's'} the same)` : ''
  return `${path} is in superposition with ${what}: a restore would remove ${it}. Swap the saved version back (\`quarn swap ${shellWord(path)} --to kept\`), keep what you need of the copy as a file of its own, or settle it (\`quarn resolve\`), then restore.${others}`
}

/** The unsaved files that a reset may write over. New ones that the save lacks stay. Throws why they can't be told. */
async function unsavedInTheWay(root: string, save: string): Promise<string[]> {
  const here = (await readPosition(root))?.revision
  // A version that is shown since the move is no edit.
  const shown = new Set(shownFiles(readSwaps(root)))
  const unsaved = (await unsavedHere(root))?.filter(({ rel }) => !shown.has(rel))
  if (!here || !unsaved) throw new Error('what is unsaved here could not be read')
  const diff = here.startsWith(save) ? { ok: true as const, files: [] } : await versionDiffQuiet(root, here, save)
  if (!diff.ok) throw new Error(diff.error)
  const comingBack = unsaved.flatMap(({ change, rel }) => (change === 'D' ? [rel] : []))
  const coming = diff.files.flatMap(({ change, path }) => (change === 'D' ? [] : [path]))
  const isInTheWay = underNamed([...coming, ...comingBack])
  const isNew = ({ change, from }: Unsaved) => change === 'A' || from !== undefined
  const paths = unsaved.flatMap(file => (isNew(file) && !isInTheWay(file.rel) ? [] : [file.rel]))
  const left = unsaved.flatMap(({ from }) => (from === undefined ? [] : [from]))
  // What lies where only that save has a file is in no save, also when it is never shared.
  const inView = inViewTest(root)
  const added = diff.files.flatMap(({ change, path }) => (/[AR]/.test(change) && inView(path) ? [path] : []))
  const { here: lying } = await onDisk(root, added)
  return [...new Set([...paths, ...left, ...lying])]
}

async function onDisk(root: string, paths: readonly string[]): Promise<{ here: string[]; deleted: string[] }> {
  const [here, deleted]: [string[], string[]] = [[], []]
  await inSteps(paths, path => void (existsSync(join(root, path)) ? here : deleted).push(path))
  return { here, deleted }
}
