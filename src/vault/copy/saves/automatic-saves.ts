import { forgetWalk } from '../../never-share/local-walk.ts'
import { runtime } from '../../turns/runtime.ts'
import { readPick } from './commit/staging-file.ts'
import { isStaging } from './commit/staging-list.ts'
import { versionCycle } from './one-save.ts'
import { addChanges, armTimer, dropTimer, isOverdue, namesTellAll, takeChanges } from './quiet-time.ts'
import { automaticSaveMessage } from './save-message.ts'
import { type CycleOutcome, failed, isAllSaved, noteOutcome } from './save-outcome.ts'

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
    if (project) noteOutcome(project, outcome)
    return outcome
  }
}
