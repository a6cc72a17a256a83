import { existsSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { fileSha256 } from '../../../base/file-sha256.ts'
import { lstatAt } from '../../../base/files-and-folders.ts'
import { oneAtATime, pathsKey, projectKey } from '../../../base/one-at-a-time.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { copyStatus } from '../../engine/copy-status.ts'
import { kelm } from '../../engine/kelm.ts'
import { heldOpenHere } from '../../engine/output/error-words.ts'
import { pathArg } from '../../engine/path-args.ts'
import { unstageAll, unstageByName } from '../../engine/stage.ts'
import { hasDot, NO_REPOSITORY } from '../../engine/vault-paths.ts'
import { NOT_IN_PROJECT, rootFor } from '../../history/file-in-copy.ts'
import { hereElseOnVault, notHereWords } from '../../history/here-else-on-vault.ts'
import { leftOutWords } from '../../history/not-on-this-disk.ts'
import { readPosition, refreshVersionCount } from '../../history/position.ts'
import { roomTest } from '../../history/room-on-disk.ts'
import { BAD_SAVE_ID, isSaveIdText } from '../../history/save-named.ts'
import { viewVerdict } from '../../history/view-rules-file.ts'
import { tellingDropped } from '../../never-share/keep-never-share.ts'
import { namesNeverShare } from '../../never-share/never-share-list.ts'
import { filledTest, filledWords } from '../../projects/project-links.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { markUnpushed } from '../../projects/push-records.ts'
import { vaultAnswersSoon } from '../../projects/wait-for-cloud.ts'
import { BUSY, holdingCopy } from '../../turns/holding-copy.ts'
import { type ProjectRuntime, runtimeOf } from '../../turns/runtime.ts'
import { keepShownEdits, putOwnAway, showThere } from '../clashes/beside/shown-version.ts'
import { liveSwaps } from '../clashes/beside/swaps-record.ts'
import { fileAt, isErasedAt } from '../files/file-at.ts'
import { fileStamp, replaceUnedited } from '../files/put-in-place.ts'
import { withScratch } from '../files/scratch.ts'
import { restoreSetAside, type SetAsideRun } from '../files/set-aside.ts'
import { keepEditsAside, putEditsAside } from '../files/undo-edits.ts'
import { takenPlaceWords, type UnsavedTest, unsavedFiles } from '../files/unsaved-edits.ts'
import { commitVersion } from '../saves/commit/commit.ts'
import { commitFailDetail, refusalLine } from '../saves/commit/commit-refusal.ts'
import { commitPaths } from '../saves/commit-paths.ts'
import { pushMade } from '../transfer/auto-push.ts'
import { awaitOurPush } from '../transfer/await-our-push.ts'
import { havingForSteps } from '../transfer/push-with-merge.ts'
import { getOthersFirst } from './others-first.ts'
import { noteTaken } from './taken-files.ts'

export const MERGE_WAITS =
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
  const restore = () => restoreFileRun(root, rel, save, options)
  return namesNeverShare([rel]) ? tellingDropped(root, restore) : restore()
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
    if (restored?.ok) await sendRestored(root).catch(() => {})
    return restored ?? { ok: false, error: BUSY }
  } catch (error) {
    const why = heldOpenHere(root, error) ?? `${file} was not restored: ${(error as Error).message}`
    return { ok: false, error: why }
  }
}

/** Sends the save of it while others have the copy again. A vault that is away gets it later. */
async function sendRestored(root: string): Promise<void> {
  const project = runtimeOf(root)
  if (!project.pushPending || !(await vaultAnswersSoon(root))) return
  const push = await pushMade(root, project, Date.now(), { having: havingForSteps(root) })
  project.pushPending = !push.ok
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
  return (await writeSaved(root, file, save, { isShown, isUnsaved })) ?? resetByEngine(root, file, save, isUnsaved)
}

/** The engine would write over what somebody types meanwhile. Nothing where the text can't be read here. */
async function writeSaved(
  root: string,
  file: string,
  save: string,
  { isShown, isUnsaved }: { isShown: boolean; isUnsaved: UnsavedTest },
): Promise<FileRestored | undefined> {
  return withScratch(root, 'restore', async scratch => {
    if ((await fileAt(root, file, save, scratch)) !== 'written') {
      const isErased = await isErasedAt(root, file, save)
      return isErased ? { ok: false, code: 'not_written', error: erasedWords(file) } : undefined
    }
    const seen = fileStamp(join(root, file))
    if (isShown && showThere(root, file, scratch)) return { ok: true }
    if (!isUnsaved(file) && replaceUnedited(root, scratch, join(root, file), seen)) return { ok: true }
    const { run } = await putEditsAside(root, [{ path: file, text: scratch }])
    return run && { ok: true, setAside: await keepEditsAside(root, run) }
  })
}

async function resetByEngine(root: string, file: string, save: string, isUnsaved: UnsavedTest): Promise<FileRestored> {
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
  if (isPublished(root)) markUnpushed(root, startedAt - 1000)
  project.pushPending = isPublished(root)
  project.lastVersionAt = Date.now()
  void refreshVersionCount(root)
  return { ok: true }
}
