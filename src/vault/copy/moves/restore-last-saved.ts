import { join, resolve } from 'node:path'
import { statAt } from '../../../base/files-and-folders.ts'
import { oneAtATime, pathsKey, projectKey } from '../../../base/one-at-a-time.ts'
import { inSteps } from '../../../base/pause.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { copyStatus } from '../../engine/copy-status.ts'
import { heldOpenHere } from '../../engine/output/error-words.ts'
import { unstageByName } from '../../engine/stage.ts'
import { type ChangedFile, projectStatusQuiet } from '../../history/project-status.ts'
import { underNamed } from '../../rules/path-in-project.ts'
import { BUSY, holdingCopy } from '../../turns/holding-copy.ts'
import { releaseKept } from '../clashes/beside/kept-copies.ts'
import { showKept } from '../clashes/beside/swap.ts'
import { liveSwaps } from '../clashes/beside/swaps-record.ts'
import { keepEditsAside, undoEdits } from '../files/undo-edits.ts'
import { type FileRestored, MERGE_WAITS } from './restore-file.ts'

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
  // Whatever kept them out of saves went with their edits.
  releaseKept(root, files)
  return setAside ? { ok: true, setAside } : { ok: true }
}

/** A folder stands for the files in it that were edited. Another version that is shown there is no edit. */
async function filesIn(root: string, names: string[]): Promise<string[]> {
  const isFolder = (name: string) => statAt(join(root, name))?.isDirectory() === true
  const folders = names.filter(isFolder)
  if (folders.length === 0) return names
  const status = await projectStatusQuiet(root)
  if (!status.ok) throw new Error(status.error)
  const isMeant = underNamed(folders)
  const { paths } = liveSwaps(root)
  const isEdited = ({ rel, change, from }: ChangedFile) => change === 'M' && !from && !paths[rel]?.at
  const edited = status.files.filter(file => isEdited(file) && isMeant(file.rel))
  return [...new Set([...names.filter(name => !isFolder(name)), ...edited.map(({ rel }) => rel)])]
}
