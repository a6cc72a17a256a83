import { resolve } from 'node:path'
import { forgetWalk } from '../../never-share/local-walk.ts'
import { inTurn, type NotHad } from '../../turns/holding-copy.ts'
import { type ProjectRuntime, runtime } from '../../turns/runtime.ts'
import { underSaveLock } from '../../turns/save-lock.ts'
import { readPick } from '../saving/pick.ts'
import { restoreRewound } from '../saving/rewound-files.ts'
import { isStaging } from '../saving/staging-list.ts'
import { automaticSaveMessage } from './automatic-save-message.ts'
import { type CycleOutcome, isAllSaved, noteOutcome } from './cycle-outcome.ts'
import { type SaveMessage, versionCycleHeld } from './held-cycle.ts'
import {
  addChanges,
  armTimer,
  changesWait,
  dropTimer,
  isOverdue,
  namesTellAll,
  type PendingChanges,
  takeChanges,
} from './quiet-time.ts'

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
  await saveChanges(root, changes, tellAll ? changes.names : null)
}

/** Nobody may change anything after the staging list was emptied, or saved by another process. */
function waitForStaged(root: string): void {
  armTimer(root, () => (readPick(root).length > 0 ? waitForStaged(root) : void fireCheckpoint(root)))
}

async function saveChanges(root: string, changes: PendingChanges, names: string[] | null): Promise<void> {
  try {
    const saved = await versionCycle(root, names, files => automaticSaveMessage(changes, files))
    if (typeof saved === 'string') tryAgain(root, changes)
    // The next save looks only at the names it has. Those that could not be saved wait for it as if they were new.
    else if (runtime.has(root) && !isAllSaved(saved)) {
      addChanges(root, { ...changes, firstAt: undefined })
      // A disk that was full may have room by then. All else is for the person to settle.
      if (saved.outcome === 'failed') armTimer(root, () => fireCheckpoint(root))
    }
  } catch (error) {
    const project = runtime.get(root)
    if (project) noteOutcome(project, { outcome: 'failed', error: `could not save: ${(error as Error).message}` })
    tryAgain(root, changes)
  }
}

/** Another operation, or another process, had the project: nothing was looked at, so every name still waits. */
function tryAgain(root: string, changes: PendingChanges): void {
  if (!runtime.has(root)) return
  addChanges(root, changes)
  armTimer(root, () => fireCheckpoint(root))
}

/** One save of the changed names, or of everything (no names). */
export function versionCycle(
  root: string,
  names: readonly string[] | null,
  message: SaveMessage,
  waitMs = 0,
): Promise<CycleOutcome | NotHad> {
  return savingInTurn(root, (folder, project) => versionCycleHeld(folder, project, { names, message }), waitMs)
}

/** Runs a step that saves a project while nobody else has it. What changes meanwhile gets a quiet time of its own. */
export async function savingInTurn<Answer extends object>(
  folder: string,
  save: (folder: string, project: ProjectRuntime) => Promise<Answer>,
  waitMs?: number,
): Promise<Answer | NotHad> {
  const root = resolve(folder)
  const held = (project: ProjectRuntime) => restoreRewound(root).then(() => save(root, project))
  const answer = await inTurn(root, project => underSaveLock(root, () => held(project)), waitMs)
  if (typeof answer === 'object' && changesWait(root)) scheduleCycle(root, [])
  return answer
}
