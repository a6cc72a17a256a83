import { copyStatus } from '../../engine/copy-status.ts'
import { refreshVersionCount } from '../../history/position.ts'
import { unsavedHere } from '../../history/project-status.ts'
import { forgetWalk } from '../../never-share/local-walk.ts'
import { MANIFEST_FILE } from '../../projects/manifest.ts'
import { recordAt, sendsBySelf } from '../../projects/projects-file.ts'
import { TURN_WAIT_MS } from '../../turns/holding-copy.ts'
import { runtime, runtimeOf } from '../../turns/runtime.ts'
import { heldOutOfSaves } from '../clashes/beside/held-out-of-saves.ts'
import { isStaging, readLeftOut, readPick } from './commit/staging-list.ts'
import { type CycleOutcome, failed, isAllSaved, noteOutcome } from './cycle-outcome.ts'
import { versionCycle } from './one-save.ts'
import { addChanges, armTimer, dropTimer, isOverdue, namesTellAll, noteReadWhole, takeChanges } from './quiet-time.ts'
import { automaticSaveMessage, WHILE_AWAY } from './save-message.ts'

/** Gathers changed names until the folder is quiet, then saves. */
export function scheduleCycle(root: string, names: Iterable<string>): void {
  forgetWalk(root)
  const project = runtime.get(root)
  if (!project) return
  addChanges(root, { names: [...names] })
  // While another operation has the project, or files are staged, a save that is overdue would be tried with each change
  // that comes in. Changes come by the ten thousand: the list is read only then.
  const isTried = isOverdue(root) && !project.busy && readPick(root).length === 0
  if (isTried) dropTimer(root)
  if (isTried) void fireCheckpoint(root)
  else armTimer(root, () => fireCheckpoint(root))
}

/** Saves what changed, unless a staging list says what the next save takes. */
async function fireCheckpoint(root: string): Promise<void> {
  if (await isStaging(root)) {
    if (runtime.has(root)) waitForStaged(root)
    return
  }
  const tellAll = namesTellAll(root)
  const changes = takeChanges(root)
  const names = tellAll ? changes.names : null
  const saved = await versionCycle(root, names, files => automaticSaveMessage(changes, files)).catch(lockRefused(root))
  const isTaken = typeof saved === 'string'
  if (!runtime.has(root) || (!isTaken && isAllSaved(saved))) return
  // The next save looks only at the names it has. Those that could not be saved wait for it as if they were new.
  addChanges(root, isTaken ? changes : { ...changes, firstAt: undefined })
  // Whoever has the copy will be done, and a full disk may have room by then. All else is for the person to settle.
  if (isTaken || saved.outcome === 'failed') armTimer(root, () => fireCheckpoint(root))
}

/** Nobody may change anything after the staging list was emptied, or saved by another process. */
function waitForStaged(root: string): void {
  armTimer(root, () => (readPick(root).length > 0 ? waitForStaged(root) : void fireCheckpoint(root)))
}

/** The folder refuses even the save lock, as on a full disk. */
function lockRefused(root: string): (error: Error) => CycleOutcome {
  return ({ message }) => {
    const outcome = failed(`could not save: ${message}`)
    const project = runtime.get(root)
    if (project) noteOutcome(root, project, outcome)
    return outcome
  }
}

/** Saves what changed in a folder while nobody watched it, unless a staging list says what the next save takes. */
export async function saveChangesWhileAway(path: string): Promise<void> {
  if (await isStaging(path)) return
  const paths = await besidesLeftOut(path)
  if (paths?.length !== 0 && !(await isUntouched(path))) {
    const saved = await versionCycle(path, null, WHILE_AWAY, TURN_WAIT_MS, paths).catch(lockRefused(path))
    // A disk that was full may have room by then.
    if (typeof saved === 'object' && saved.outcome === 'failed')
      armTimer(path, () => void saveChangesWhileAway(path).catch(() => {}))
  } else if (!paths) noteReadWhole(path)
  await refreshVersionCount(path)
}

/**
 * What changed besides the files that somebody left out of their last save, if there are any: where a project is saved by
 * hand, they may be for nobody else, and are sent once they are in a save.
 */
async function besidesLeftOut(path: string): Promise<string[] | undefined> {
  const leftOut = new Set(readLeftOut(path))
  if (leftOut.size === 0 || recordAt(path)?.autoVersion) return undefined
  const changed = ((await unsavedHere(path)) ?? []).map(({ rel }) => rel)
  if (!changed.some(rel => leftOut.has(rel))) return undefined
  const held = new Set(await heldOutOfSaves(path))
  return changed.filter(rel => !leftOut.has(rel) && !held.has(rel))
}

/**
 * Whether there is nothing to save, as the engine that runs already tells: a save starts others. One that sends its saves
 * by itself also gets those of others with each. The project's new name goes with the next save of something.
 */
async function isUntouched(path: string): Promise<boolean> {
  if (sendsBySelf(path) || runtimeOf(path).status !== 'ready') return false
  const status = await copyStatus(path)
  if (!status.ok || status.mergeWaits) return false
  return (await unsavedHere(path))?.every(({ rel }) => rel === MANIFEST_FILE) ?? false
}
