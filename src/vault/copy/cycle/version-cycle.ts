import { resolve } from 'node:path'
import { forgetWalk } from '../../never-share/local-walk.ts'
import { runtime } from '../../projects/runtime.ts'
import { readPick } from '../saving/pick.ts'
import { type CYCLE_BUSY, type CycleOptions, heldCycle } from './held-cycle.ts'
import { addChanges, afterQuietTime, armTimer, changesWait, type PendingChanges, takeChanges } from './quiet-time.ts'
import { type CYCLE_LOCKED, underSaveLock } from './save-lock.ts'

/** Gathers changed names until the folder is quiet, then saves. */
export function scheduleCycle(root: string, names: Iterable<string>): void {
  forgetWalk(root)
  if (!runtime.has(root)) return
  addChanges(root, { names: [...names] })
  afterQuietTime(root, () => fireCheckpoint(root))
}

/** Saves what changed, unless a staging list says what the next save takes. */
export function fireCheckpoint(root: string): void {
  const changes = takeChanges(root)
  if (readPick(root).length > 0) addChanges(root, changes)
  else void saveChanges(root, changes)
}

async function saveChanges(root: string, changes: PendingChanges): Promise<void> {
  const names = changes.overflow ? null : changes.names
  try {
    const answer = await versionCycle(root, names, `checkpoint: ${changesInWords(changes)}`)
    if (answer) tryAgain(root, changes)
  } catch (error) {
    console.error(`[vault] ${root} was not saved: ${(error as Error).message}`)
    tryAgain(root, changes)
  }
}

/** Another operation, or another process, had the project: nothing was looked at, so every name still waits. */
function tryAgain(root: string, changes: PendingChanges): void {
  if (!runtime.has(root)) return
  addChanges(root, changes)
  armTimer(root, () => fireCheckpoint(root))
}

function changesInWords({ names, overflow }: PendingChanges): string {
  if (overflow === 'watch') return 'files changed faster than the watch could name them'
  if (overflow === 'most') return 'more than 100,000 files'
  return names.length === 1 ? '1 file' : `${names.length} files`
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
  // What changed while the save was made gets a quiet time of its own.
  if (answer === undefined && changesWait(folder)) scheduleCycle(folder, [])
  return answer
}
