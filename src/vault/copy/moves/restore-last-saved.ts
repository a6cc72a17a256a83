import { join, resolve } from 'node:path'
import { oneAtATime, pathsKey, projectKey } from '../../../base/one-at-a-time.ts'
import { inSteps } from '../../../base/pause.ts'
import { statAt } from '../../../base/stat-at.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { copyStatus, underNamed } from '../../engine/copy-status.ts'
import { heldOpenHere } from '../../engine/output/error-words.ts'
import { unstageByName } from '../../engine/stage.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { BUSY, holdingCopy } from '../../turns/holding-copy.ts'
import { stopShowing } from '../clashes/beside/swapped-edits.ts'
import { keepEditsAside } from './edits-aside.ts'
import { type FileRestored, MERGE_WAITS } from './restore-file.ts'
import { undoEdits } from './undo-edits.ts'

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
  stopShowing(root, files)
  const ours = staged.filter(underNamed(files))
  if (ours.length > 0) await unstageByName(root, ours, { unread: true })
  const { run } = await undoEdits(root, files)
  const setAside = await keepEditsAside(root, run)
  return setAside ? { ok: true, setAside } : { ok: true }
}

/** A folder stands for the files in it that were edited. */
async function filesIn(root: string, names: string[]): Promise<string[]> {
  const isFolder = (name: string) => statAt(join(root, name))?.isDirectory() === true
  const folders = names.filter(isFolder)
  if (folders.length === 0) return names
  const status = await projectStatusQuiet(root)
  if (!status.ok) throw new Error(status.error)
  const isWithin = underNamed(folders)
  const edited = status.files.filter(({ rel, change, from }) => change === 'M' && !from && isWithin(rel))
  return [...new Set([...names.filter(name => !isFolder(name)), ...edited.map(({ rel }) => rel)])]
}
