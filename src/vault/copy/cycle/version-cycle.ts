import { resolve } from 'node:path'
import { forgetWalk } from '../../never-share/local-walk.ts'
import { runtime } from '../../turns/runtime.ts'
import { type CYCLE_LOCKED, underSaveLock } from '../../turns/save-lock.ts'
import { readPick } from '../saving/pick.ts'
import { automaticSaveMessage } from './automatic-save-message.ts'
import { type CYCLE_BUSY, type CycleOptions, heldCycle } from './held-cycle.ts'
import {
  addChanges,
  afterQuietTime,
  armTimer,
  changesWait,
  namesTellAll,
  noteReadWhole,
  type PendingChanges,
  takeChanges,
} from './quiet-time.ts'

/** Gathers changed names until the folder is quiet, then saves. */
export function scheduleCycle(root: string, names: Iterable<string>): void {
  forgetWalk(root)
  const project = runtime.get(root)
  if (!project) return
  addChanges(root, { names: [...names] })
  // While another operation has the project, a save that is overdue would be tried with each change that comes in.
  const wait = project.busy ? armTimer : afterQuietTime
  wait(root, () => fireCheckpoint(root))
}

/** Saves what changed, unless a staging list says what the next save takes. */
export function fireCheckpoint(root: string): void {
  if (readPick(root).length > 0) return
  const tellAll = namesTellAll(root)
  const changes = takeChanges(root)
  void saveChanges(root, changes, tellAll ? changes.names : null)
}

async function saveChanges(root: string, changes: PendingChanges, names: string[] | null): Promise<void> {
  try {
    const answer = await versionCycle(root, names, automaticSaveMessage(changes))
    if (answer) tryAgain(root, changes)
    // The next save looks only at the names it has. Those that could not be saved wait for it as if they were new.
    else if (runtime.has(root) && !isReady(root)) addChanges(root, { ...changes, firstAt: undefined })
  } catch (error) {
    const project = runtime.get(root)
    if (project) {
      project.status = 'error'
      project.detail = `could not save: ${(error as Error).message}`
    }
    tryAgain(root, changes)
  }
}

function isReady(root: string): boolean {
  return runtime.get(root)?.status === 'ready'
}

/** Another operation, or another process, had the project: nothing was looked at, so every name still waits. */
function tryAgain(root: string, changes: PendingChanges): void {
  if (!runtime.has(root)) return
  addChanges(root, changes)
  armTimer(root, () => fireCheckpoint(root))
}

/**
 * One save of a project while nobody else saves it: of the changed names, of everything (no names), or of the paths
 * named alone. Answers why it did not run, if so; what it did is left in the project's runtime record.
 */
export async function versionCycle(
  root: string,
  names: readonly string[] | null,
  message: string,
  namedPaths?: readonly string[],
  options: CycleOptions = {},
): Promise<typeof CYCLE_BUSY | typeof CYCLE_LOCKED | undefined> {
  const folder = resolve(root)
  const answer = await underSaveLock(folder, () => heldCycle(folder, { names, message, namedPaths, ...options }))
  if (answer === undefined && isReady(folder) && !names?.length && !namedPaths) noteReadWhole(folder)
  // What changed while the save was made gets a quiet time of its own.
  if (answer === undefined && changesWait(folder)) scheduleCycle(folder, [])
  return answer
}
