import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { oneAtATime } from '../../../base/one-at-a-time.ts'
import { inSteps } from '../../../base/pause.ts'
import { refused } from '../../../base/refused.ts'
import { shellWord } from '../../../base/shell-word.ts'
import { kelm } from '../../engine/kelm.ts'
import { heldOpenHere } from '../../engine/output/error-words.ts'
import { type SyncRun, syncRun } from '../../engine/output/sync-output.ts'
import { pathArg } from '../../engine/path-args.ts'
import { readPosition, readPositionNow, refreshVersionCount, UNREAD_POSITION } from '../../history/position.ts'
import type { Unsaved } from '../../history/project-status.ts'
import { unsavedHere } from '../../history/project-status.ts'
import { BAD_SAVE_ID, isSaveIdText, noSaveWords, saveAt, saveSignature } from '../../history/save-named.ts'
import { changedPlaces, versionDiffQuiet } from '../../history/version-diff.ts'
import { inViewTest } from '../../history/view-rules-file.ts'
import { movingCopy } from '../../never-share/moving-copy.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { QUARN_DIR, tellsOfClashes } from '../../rules/own-folders.ts'
import { BUSY, holdingCopy } from '../../turns/holding-copy.ts'
import type { ProjectRuntime } from '../../turns/runtime.ts'
import { liveSwaps, readSwaps, shownFiles } from '../clashes/beside/swaps-record.ts'
import type { SetAsideRun } from '../files/set-aside.ts'
import { keepEditsAside, undoEdits } from '../files/undo-edits.ts'
import { saveTheseFiles } from '../saves/asked-saves.ts'
import { refusalLine } from '../saves/commit/commit-refusal.ts'
import { unsettledWords } from '../standing/settled.ts'
import { awaitOurPush } from '../transfer/await-our-push.ts'
import { saveFirstWords } from '../transfer/files-in-the-way.ts'
import { pastObstacles } from '../transfer/past-obstacles.ts'
import { pushNow } from '../transfer/push-now.ts'
import { takeWhole } from './get-part-of-save.ts'
import { getOthersFirst } from './others-first.ts'

/** Deleted files come back by a run each, up to this many. */
const MOST_ONE_BY_ONE = 100

/** The operation that `restoreAsSave` and `restoreVersion` share: only one of them runs in a project. */
const RESTORE_OF_A_SAVE = 'restore of a save'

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
  const unsaved = await unsavedInTheWay(root, save)
  if (typeof unsaved === 'string') return { ok: false, error: `nothing was restored: ${unsaved}` }
  const restored = pull.ok && unsaved.length === 0 ? { ok: true } : await goPastEdits(root, save, unsaved, pull.ok)
  if (restored.ok) {
    project.lastVersionAt = Date.now()
    await refreshVersionCount(root)
  }
  return { ...restored, ...(pull.aside && { aside: pull.aside }) }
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
  if (!areMany) for (const path of deleted) await kelm(root, ['reset', pathArg(path)], { offline: !isPublished(root) })
  let run = isThere || areMany ? syncRun({ ok: true, out: '' }) : await goAsPulled(root, save)
  // What is staged or waits for a merge ends with the engine's reset, which also brings many files back in one run.
  if (areMany || (!run.ok && !run.edits)) run = await goTo(root, save, '--reset')
  const setAside = run.ok ? await keepEditsAside(root, aside.run) : aside.putBack()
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

/** The unsaved files that a reset may write over, or why they can't be told. New ones that the save lacks stay. */
async function unsavedInTheWay(root: string, save: string): Promise<string[] | string> {
  const here = (await readPosition(root))?.revision
  // A version that is shown since the move is no edit.
  const shown = new Set(shownFiles(readSwaps(root)))
  const unsaved = (await unsavedHere(root))?.filter(({ rel }) => !shown.has(rel))
  if (!here || !unsaved) return 'what is unsaved here could not be read'
  const diff = here.startsWith(save) ? { ok: true as const, files: [] } : await versionDiffQuiet(root, here, save)
  if (!diff.ok) return diff.error
  const comingBack = unsaved.flatMap(({ change, rel }) => (change === 'D' ? [rel] : []))
  const coming = diff.files.flatMap(({ change, path }) => (change === 'D' ? [] : [path]))
  const isInTheWay = overlapTest([...coming, ...comingBack])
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

/** Whether a path is one of these, a folder on the way to one, or below one. */
function overlapTest(paths: readonly string[]): (path: string) => boolean {
  const above = (path: string) => path.split('/').map((_, at, names) => names.slice(0, at + 1).join('/'))
  const files = new Set(paths)
  const onTheWay = new Set(paths.flatMap(above))
  return path => onTheWay.has(path) || above(path).some(one => files.has(one))
}

type SaveRestored = LeftAsTheyAre &
  (
    | {
        ok: true
        /** The files taken from that save. */
        files: string[]
        saved: boolean
        pushed?: boolean
        /** The restored save's number. */
        number?: number
        keptNeverShare?: string[]
      }
    | { ok: false; error: string; code?: string; files?: string[]; saved?: boolean; keptNeverShare?: string[] }
  )

type LeftAsTheyAre = {
  /** Tells of files that were in the way of what others had sent. */
  aside?: string
  /** Files of that save whose text was erased from the history since. */
  erased?: string[]
  /** Files of that save that this disk cannot hold, or not beside the others. */
  noRoom?: string[]
  /** Files that differ from that save, but this copy does not take them in. */
  outside?: string[]
}

/** Makes an earlier save's files the project's newest save; the history only grows. */
export const restoreAsSave = oneAtATime(RESTORE_OF_A_SAVE, restoreAsSaveOnce)

async function restoreAsSaveOnce(folder: string, save: string | number): Promise<SaveRestored> {
  const root = resolve(folder)
  const signature = await saveSignature(root, String(save ?? ''))
  if (!signature) return refused(noSaveWords(root, String(save ?? '')))
  const position = await readPositionNow(root)
  if (!position) return refused(UNREAD_POSITION)
  if (position.tip && position.tip !== position.revision)
    return {
      ...refused('this copy is on an older save: Get up to date first, then restore'),
      code: 'not_on_newest',
    }
  const unsettled = await unsettledWords(root)
  if (unsettled) return refused(unsettled)
  const { error, aside } = await getOthersFirst(root)
  const restored = error
    ? refused(error)
    : await movingCopy(root, keepNow => restoreAsSaveRun(root, signature, keepNow))
  return aside ? { ...restored, aside } : restored
}

async function restoreAsSaveRun(root: string, signature: string, keepNow: () => void): Promise<SaveRestored> {
  const here = (await readPositionNow(root))?.revision.toLowerCase()
  if (!here) return refused(UNREAD_POSITION)
  const nothing: SaveRestored = { ok: true, files: [], saved: false }
  if (here === signature) return nothing

  const diff = await versionDiffQuiet(root, here, signature)
  if (!diff.ok) return refused(diff.error || 'could not read what that save changes')
  const inView = inViewTest(root)
  const changed = changedPlaces(diff.files)
  const isOurs = (path: string) => path.startsWith(`${QUARN_DIR}/`) || tellsOfClashes(path)
  const differ = [...new Set(changed)].filter(path => !isOurs(path))
  const wanted = differ.filter(inView)
  const left: LeftAsTheyAre = {}
  if (wanted.length < differ.length) left.outside = differ.filter(path => !inView(path))
  if (wanted.length === 0) return { ...nothing, ...left }
  const taken = await takeWhole(root, signature, wanted)
  if (!taken.ok) {
    taken.done()
    return refused(taken.error || "could not take that save's files")
  }
  const took = taken.taken ?? []
  if (taken.erased) left.erased = taken.erased
  if (taken.noRoom) left.noRoom = taken.noRoom
  // None are left to take after a restore that was killed before it could save them.
  const files = took.length > 0 ? took : wanted
  keepNow()

  const row = await saveAt(root, signature).catch(() => null)
  const message = `restored #${row?.version || signature.slice(0, 8)}`
  // All that differed, so that the place a file moved away from is saved too. Who asks for an early save means its
  // deletions, however many there are.
  const saved = await saveTheseFiles(root, message, wanted, true)
  taken.done()
  if (!saved.ok) return { ...refused(saved.error || 'the restored files were not saved'), files }
  // Restored private keys stay out of it; what somebody else saved a moment before is saved.
  const isSaved = saved.saved || (saved.code === 'already_saved' && saved.signature?.toLowerCase() !== here)
  if (!isSaved) return { ok: true, files: took, ...left, saved: false }
  const published = isPublished(root)
  const push = published ? await pushNow(root) : undefined
  if (push && !push.ok) {
    const error = `restored and saved here, not pushed yet: ${push.error || 'the push failed'}`
    return { ok: false, error, files, ...left, saved: true }
  }
  return {
    ok: true,
    files,
    ...left,
    saved: true,
    pushed: published,
    ...(row?.version ? { number: row.version } : {}),
  }
}
