import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { dropEmptyFolders } from '../../../base/files-and-folders.ts'
import { needRoom } from '../../engine/free-space.ts'
import { kelm } from '../../engine/kelm.ts'
import { scrubKelm } from '../../engine/output/error-words.ts'
import { stageByName, unstageAll, unstageByName } from '../../engine/stage.ts'
import { hereElseOnVault } from '../../history/here-else-on-vault.ts'
import { refreshVersionCount } from '../../history/position.ts'
import { lookForUnsent, unsentBranches } from '../../history/unsent-branches.ts'
import { withAllKeptHome } from '../../never-share/keep-never-share.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { SUPERPOSED_FILE } from '../../rules/own-folders.ts'
import { BUSY_SAVING, holdingCopy } from '../../turns/holding-copy.ts'
import { noteStatus, type ProjectRuntime } from '../../turns/runtime.ts'
import { fileStamp, readyCopy, replaceUnedited } from '../files/put-in-place.ts'
import { dropTmp } from '../files/scratch.ts'
import { commitVersion } from '../saves/commit/commit.ts'
import { commitRefusal } from '../saves/commit/commit-refusal.ts'
import { pushClashSave } from '../transfer/auto-push.ts'
import { awaitOurPush } from '../transfer/await-our-push.ts'
import { mergeRecords } from './beside/join-records.ts'
import { keepAsOwn } from './beside/kept-copies.ts'
import { showUnmarked, stopShowing } from './beside/shown-version.ts'
import { parseRecord, writeSuperposed } from './beside/superposition-record.ts'
import { readSwaps, writeSwaps } from './beside/swaps-record.ts'
import { editedSinceMerge, holdsMarks } from './merging/conflict-markers.ts'
import { detectConflict } from './merging/detect-conflict.ts'
import { holdMarksElsewhere, marksElsewhere } from './merging/marks-elsewhere.ts'
import { noteSidecars, removeSidecars, sidecarsOf } from './merging/sidecars.ts'
import { type ClashFile, clashingFiles, editedAfterMerge } from './merging/waiting-merge.ts'

const NOTHING_CLASHES = 'nothing to resolve: no file here clashes'

export type ResolveChoice = 'mine' | 'theirs' | 'file'
type Resolved = { ok: true } | { ok: false; error: string }

const MESSAGES: Record<ResolveChoice, string> = {
  mine: "resolved: kept this computer's changes",
  theirs: "resolved: took the other side's changes",
  file: 'resolved: fixed by hand',
}

/** Ends a waiting merge by one side's files, or by the files as the person fixed them. */
export function resolveConflict(root: string, choice: ResolveChoice): Promise<Resolved> {
  return inTurn(root, async (runtime, scratch) => {
    const files = await clashingFiles(root, runtime, scratch)
    if (!files) throw new Error(NOTHING_CLASHES)
    const elsewhere = await marksElsewhere(root, files)
    const moved = elsewhere.find(({ of }) => !existsSync(join(root, of)))
    if (choice === 'file' && moved)
      throw new Error(`${moved.path} has the marked lines of ${moved.of} in it, fix them first or pick a side`)
    await holdMarksElsewhere(root, elsewhere)
    const marked = await firstMarked(root, files)
    // A merge that this process did not know of is kept side by side when it can be, unless it was fixed by hand.
    const isNews = !runtime.conflictFiles?.length && !(choice === 'file' && !marked)
    if (isNews && (await detectConflict(root, runtime)).found !== 'waiting') throw new Error(NOTHING_CLASHES)
    if (choice === 'file' && marked)
      throw new Error(`${marked.path} still has the marked lines in it, fix them first or pick a side`)

    // A save that was refused or cut short may have staged the person's other edits: only what was merged is saved.
    await unstageAll(root)
    stopShowing(
      root,
      files.map(file => file.path),
    )
    await withAllKeptHome(root, () => settleFiles(root, files, choice))
    const commit = await commitVersion(root, MESSAGES[choice], { offline: true })
    if (!commit.ok && commit.noSave !== 'nothing new') throw new Error(commitRefusal(commit.out))

    noteEnded(runtime)
    if (isPublished(root)) {
      await kelm(root, ['sync'])
      await pushClashSave(root, runtime)
      // What waited on the branch that was merged may be sent with it.
      if ((await unsentBranches(root)).length > 0) await lookForUnsent(root)
    }
    runtime.lastVersionAt = Date.now()
    await refreshVersionCount(root)
  })
}

async function settleFiles(root: string, files: readonly ClashFile[], choice: ResolveChoice): Promise<void> {
  const sideOf = ({ here, other }: ClashFile) => (choice === 'file' ? null : choice === 'mine' ? here : other)
  const versions = files.flatMap(file => {
    const from = sideOf(file)
    return from ? [{ from, to: file.path }] : []
  })
  for (let typed = showUnmarked(root, versions); typed; typed = showUnmarked(root, versions)) keepAsOwnFile(root, typed)
  for (const file of files) {
    if (file.path === SUPERPOSED_FILE) joinRecords(root, file)
    else if (choice !== 'file') await takeSide(root, file, sideOf(file))
    // The engine takes a file off its list only when it was unstaged and then staged by name.
    await unstageByName(root, [file.path])
    await hereElseOnVault(root, offline => stageByName(root, [file.path], { offline }))
    removeSidecars(root, sidecarsOf(root, file))
    dropEmptyFolders(root, dirname(join(root, file.path)))
  }
}

/** Undoes a waiting merge: the files are again as in the copy's save. */
export function abortMerge(root: string): Promise<Resolved> {
  return inTurn(root, async (runtime, scratch) => {
    const files = (await clashingFiles(root, runtime, scratch)) ?? []
    await holdMarksElsewhere(root, await marksElsewhere(root, files))
    const sidecars = files.flatMap(file => sidecarsOf(root, file))
    const clashing = new Set(files.map(file => file.path))
    const edited = (await editedAfterMerge(root)).filter(path => !clashing.has(path))
    for (const file of files) await keepEdits(root, file)
    for (const path of edited) keepAsOwnFile(root, path)
    noteSidecars(root, sidecars)
    const run = await hereElseOnVault(root, offline => kelm(root, ['branch', 'merge', 'abort'], { offline }))
    if (!run.ok) throw new Error(scrubKelm(run.out).slice(0, 200) || 'could not undo the merge')
    removeSidecars(root, sidecars)
    noteEnded(runtime)
  })
}

function noteEnded(runtime: ProjectRuntime): void {
  noteStatus(runtime, 'ready')
  delete runtime.conflictFiles
}

type Operation = (runtime: ProjectRuntime, scratch: string[]) => Promise<void>

async function inTurn(root: string, operation: Operation): Promise<Resolved> {
  await awaitOurPush(root)
  const scratch: string[] = []
  const work = async (runtime: ProjectRuntime): Promise<Resolved> => {
    await needRoom(root)
    await operation(runtime, scratch)
    return { ok: true }
  }
  try {
    return (await holdingCopy(root, work, 0)) ?? { ok: false, error: BUSY_SAVING }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  } finally {
    dropTmp(...scratch)
  }
}

async function firstMarked(root: string, files: ClashFile[]): Promise<ClashFile | undefined> {
  for (const file of files) if (file.path !== SUPERPOSED_FILE && (await holdsMarks(root, file))) return file
  return undefined
}

async function takeSide(root: string, file: ClashFile, side: string | null): Promise<void> {
  const text = side && readyCopy(root, side)
  const place = join(root, file.path)
  // Whoever types on while the file is compared has typed something else by then.
  for (let isPlaced = false; !isPlaced; ) {
    const seen = fileStamp(place)
    await keepEdits(root, file)
    isPlaced = replaceUnedited(root, text, place, existsSync(place) ? seen : 'none')
  }
}

/** What a person wrote into the marked file becomes a file of their own. */
async function keepEdits(root: string, file: ClashFile): Promise<void> {
  if (file.path !== SUPERPOSED_FILE && (await editedSinceMerge(root, file))) keepAsOwnFile(root, file.path)
}

function keepAsOwnFile(root: string, path: string): void {
  const swaps = readSwaps(root)
  keepAsOwn(root, path, path, swaps, 'the merge ended otherwise')
  writeSwaps(root, swaps)
}

/** Neither side's clashes may drop out of the record, whichever side's files are taken. */
function joinRecords(root: string, { here, other, base }: ClashFile): void {
  const recordIn = (side: string | null) => parseRecord(side && readFileSync(side, 'utf8'))
  writeSuperposed(root, mergeRecords(recordIn(here), recordIn(other), { base: recordIn(base) }))
}
