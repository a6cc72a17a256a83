import { existsSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { fileSha256 } from '../../../base/file-sha256.ts'
import { lstatAt, statAt } from '../../../base/files-and-folders.ts'
import { oneAtATime, pathsKey, projectKey } from '../../../base/one-at-a-time.ts'
import { inSteps } from '../../../base/pause.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { copyStatus, underNamed } from '../../engine/copy-status.ts'
import { kelm } from '../../engine/kelm.ts'
import { heldOpenHere } from '../../engine/output/error-words.ts'
import { pathArg } from '../../engine/path-args.ts'
import { unstageAll, unstageByName } from '../../engine/stage.ts'
import { hasDot, NO_REPOSITORY } from '../../engine/vault-paths.ts'
import { NOT_IN_PROJECT, rootFor } from '../../history/file-in-copy.ts'
import { hereElseOnVault, notHereWords } from '../../history/here-else-on-vault.ts'
import { leftOutWords } from '../../history/not-on-this-disk.ts'
import { readPosition, refreshVersionCount } from '../../history/position.ts'
import { type ChangedFile, projectStatusQuiet } from '../../history/project-status.ts'
import { roomTest } from '../../history/room-on-disk.ts'
import { BAD_SAVE_ID, isSaveIdText } from '../../history/save-named.ts'
import { viewVerdict } from '../../history/view-rules-file.ts'
import { droppedNeverShare } from '../../never-share/keep-never-share.ts'
import { namesNeverShare, neverShareLines } from '../../never-share/never-share-list.ts'
import { filledTest, filledWords } from '../../projects/project-links.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { BUSY, holdingCopy } from '../../turns/holding-copy.ts'
import type { ProjectRuntime } from '../../turns/runtime.ts'
import { keepShownEdits, putOwnAway, showThere } from '../clashes/beside/shown-version.ts'
import { showKept } from '../clashes/beside/swap.ts'
import { liveSwaps } from '../clashes/beside/swaps-record.ts'
import { fileAt, isErasedAt } from '../files/file-at.ts'
import { fileStamp, replaceUnedited } from '../files/put-in-place.ts'
import { dropTmp, tmpIn } from '../files/scratch.ts'
import { restoreSetAside, type SetAsideRun } from '../files/set-aside.ts'
import { keepEditsAside, putEditsAside, undoEdits } from '../files/undo-edits.ts'
import { takenPlaceWords, unsavedFiles } from '../files/unsaved-edits.ts'
import { commitVersion } from '../saves/commit/commit.ts'
import { commitFailDetail, refusalLine } from '../saves/commit/commit-refusal.ts'
import { commitPaths } from '../saves/commit-paths.ts'
import { pushMade } from '../transfer/auto-push.ts'
import { awaitOurPush } from '../transfer/await-our-push.ts'
import { getOthersFirst } from './others-first.ts'
import { noteTaken } from './taken-files.ts'

const MERGE_WAITS =
  'a merge is waiting in this project, and restoring one file would commit all of it. Finish it with `quarn resolve <project> mine|theirs|file` or undo it with `quarn resolve <project> abort` first'

export type FileRestored = {
  ok: boolean
  error?: string
  code?: string
  /** Where the unsaved edits went that the restore wrote over. */
  setAside?: SetAsideRun | undefined
  /** Tells of other files that were in the way of what others had sent. */
  aside?: string | undefined
  /** Never-share lines that the restored never-share list no longer has. */
  droppedNeverShare?: string[]
}

type RestoreFileOptions = {
  /** Saves first what was written there, so that the history has it. What no save takes goes aside. */
  savesFirst?: boolean
  /** The digest of what another save holds of the file, so that it need not be kept when it is written over. */
  known?: string
}

/** Takes one file as it was in a save, and saves and pushes it so. */
export const restoreFile = oneAtATime(
  'file restore',
  restoreFileOnce,
  (folder, file) => `${projectKey(folder)}|${pathsKey(file)}`,
)

async function restoreFileOnce(
  folder: string,
  file: string,
  save: string,
  options: RestoreFileOptions = {},
): Promise<FileRestored> {
  if (!isSaveIdText(save)) return { ok: false, error: BAD_SAVE_ID }
  const root = resolve(folder)
  if (!hasDot(root)) return { ok: false, error: NO_REPOSITORY }
  const rel = rootFor(root, file, false)?.rel
  if (rel === undefined) return { ok: false, error: NOT_IN_PROJECT }
  if (!namesNeverShare([rel])) return restoreFileRun(root, rel, save, options)
  const before = neverShareLines(root)
  const restored = await restoreFileRun(root, rel, save, options)
  const dropped = droppedNeverShare(root, before)
  return dropped.length > 0 ? { ...restored, droppedNeverShare: dropped } : restored
}

async function restoreFileRun(
  root: string,
  file: string,
  save: string,
  { known, savesFirst }: RestoreFileOptions,
): Promise<FileRestored> {
  await awaitOurPush(root)
  const view = viewVerdict(root, file)
  if (view.hasView && !view.inView) {
    const error = `${file} is outside what this copy takes in, so nothing would be written`
    return { ok: false, code: 'out_of_view', error }
  }
  if ((await filledTest(root))(file)) return { ok: false, error: filledWords([file]) }
  const inTheWay = takenPlaceWords(root, file)
  if (inTheWay) return { ok: false, error: inTheWay }
  try {
    const place = savedPlace(root, file, 'a restored file')
    if (savesFirst && existsSync(place) && !(await copyStatus(root)).mergeWaits)
      await commitPaths(root, [place], `${basename(file)} before an earlier version came back`)
    const isCurrent = (await readPosition(root))?.revision.startsWith(save) === true
    const others = isCurrent ? {} : await getOthersFirst(root, file)
    if (others.error) return { ok: false, ...others }
    const restored = await holdingCopy(root, async project => {
      const { setAside = others.setAside, ...reset } = await resetFile(root, file, save, known)
      if (reset.ok) putOwnAway(root, file)
      const saved = reset.ok ? await saveRestored(root, project, file) : reset
      return { ...saved, ...(setAside && { setAside }), ...(others.aside && { aside: others.aside }) }
    })
    return restored ?? { ok: false, error: BUSY }
  } catch (error) {
    const why = heldOpenHere(root, error) ?? `${file} was not restored: ${(error as Error).message}`
    return { ok: false, error: why }
  }
}

async function resetFile(root: string, file: string, save: string, known: string | undefined): Promise<FileRestored> {
  const status = await copyStatus(root)
  if (status.mergeWaits) return { ok: false, code: 'merge_pending', error: MERGE_WAITS }
  // Others' saves may have come since.
  const inTheWay = takenPlaceWords(root, file)
  if (inTheWay) return { ok: false, error: inTheWay }
  if (lstatAt(join(root, file))?.isDirectory())
    return { ok: false, error: `${file} is a folder: restore its files one by one` }
  if (!roomTest(root)(file)) return { ok: false, error: leftOutWords([file]) }
  // A version shown there keeps its edits in a file of its own.
  const isShown = liveSwaps(root).paths[file]?.at !== undefined
  keepShownEdits(root, [file])
  const written = isShown ? fileSha256(join(root, file)) : known
  const isUnsaved = await unsavedFiles(root, [file], written ? { [file]: written } : {})

  // What a save that was cut short left staged is not to be saved with this file.
  if (status.staged.length > 0) await unstageAll(root)
  await noteTaken(root, save, [file])
  const scratch = tmpIn(root, 'restore')
  try {
    const read = await fileAt(root, file, save, scratch)
    // The engine would write over what somebody types meanwhile.
    if (read === 'written') {
      const seen = fileStamp(join(root, file))
      if (isShown && showThere(root, file, scratch)) return { ok: true }
      if (!isUnsaved(file) && replaceUnedited(root, scratch, join(root, file), seen)) return { ok: true }
      const { run } = await putEditsAside(root, [{ path: file, text: scratch }])
      if (run) return { ok: true, setAside: await keepEditsAside(root, run) }
    }
    if (await isErasedAt(root, file, save)) return { ok: false, code: 'not_written', error: erasedWords(file) }
  } finally {
    dropTmp(scratch)
  }
  // A folder may come back where a file lies now: the engine would write over that.
  const setAside = isUnsaved(file) ? (await putEditsAside(root, [{ path: file }])).run : undefined
  const run = await hereElseOnVault(root, offline =>
    kelm(root, ['reset', pathArg(file), '--revision', save], { offline }),
  )
  if (run.ok && existsSync(join(root, file))) return { ok: true, setAside }
  // What stands there now was written meanwhile.
  const left = setAside && restoreSetAside(root, setAside, () => 'none')
  if (!run.ok) {
    const why = (await notHereWords(root, run)) ?? refusalLine(run.out, 'the restore')
    return { ok: false, error: why, setAside: left }
  }
  const error = `the engine answered, but ${file} is not on disk afterwards; nothing was restored`
  return { ok: false, code: 'not_written', error, setAside: left }
}

function erasedWords(file: string): string {
  return `the text of ${file} was erased from the history: no save brings it back`
}

async function saveRestored(root: string, project: ProjectRuntime, file: string): Promise<FileRestored> {
  const startedAt = Date.now()
  const staged = await kelm(root, ['stage', pathArg(file)], { offline: true })
  const saved = await commitVersion(root, `restored ${file}`, { offline: true })
  if (!saved.ok && saved.noSave !== 'nothing new') {
    // What is staged would keep the copy from moving on, which may be what it needs.
    await unstageByName(root, [file])
    return { ok: false, error: await commitFailDetail(root, saved) }
  }
  if (!saved.ok)
    return staged.ok ? { ok: true } : { ok: false, error: refusalLine(staged.out, 'the save of the restore') }
  if (isPublished(root)) project.pushPending = !(await pushMade(root, project, startedAt - 1000)).ok
  project.lastVersionAt = Date.now()
  void refreshVersionCount(root)
  return { ok: true }
}

/**
 * Takes back what was changed in these files since the last save, in one go. They are that save's again, so that no new
 * save is needed; the edits go aside.
 */
export const restoreLastSaved = oneAtATime(
  'file restore',
  restoreLastSavedOnce,
  (folder, files) => `${projectKey(folder)}|${pathsKey(files)}`,
)

async function restoreLastSavedOnce(folder: string, files: readonly string[]): Promise<FileRestored> {
  const root = resolve(folder)
  try {
    await inSteps(files, file => void savedPlace(root, file, 'a restored file'))
    const restored = await holdingCopy(root, () => takeBack(root, [...files]))
    return restored ?? { ok: false, error: BUSY }
  } catch (error) {
    return { ok: false, error: heldOpenHere(root, error) ?? `nothing was restored: ${(error as Error).message}` }
  }
}

async function takeBack(root: string, names: string[]): Promise<FileRestored> {
  const { mergeWaits, staged } = await copyStatus(root)
  if (mergeWaits) return { ok: false, code: 'merge_pending', error: MERGE_WAITS }
  const files = await filesIn(root, names)
  const ours = staged.filter(underNamed(files))
  if (ours.length > 0) await unstageByName(root, ours, { unread: true })
  const { paths } = liveSwaps(root)
  const isShown = (file: string) => paths[file]?.at !== undefined
  for (const file of files.filter(isShown)) await showKept(root, file)
  const { run } = await undoEdits(
    root,
    files.filter(file => !isShown(file)),
  )
  const setAside = await keepEditsAside(root, run)
  return setAside ? { ok: true, setAside } : { ok: true }
}

/** A folder stands for the files in it that were edited. Another version that is shown there is no edit. */
async function filesIn(root: string, names: string[]): Promise<string[]> {
  const isFolder = (name: string) => statAt(join(root, name))?.isDirectory() === true
  const folders = names.filter(isFolder)
  if (folders.length === 0) return names
  const status = await projectStatusQuiet(root)
  if (!status.ok) throw new Error(status.error)
  const isWithin = underNamed(folders)
  const { paths } = liveSwaps(root)
  const isEdited = ({ rel, change, from }: ChangedFile) => change === 'M' && !from && !paths[rel]?.at
  const edited = status.files.filter(file => isEdited(file) && isWithin(file.rel))
  return [...new Set([...names.filter(name => !isFolder(name)), ...edited.map(({ rel }) => rel)])]
}
