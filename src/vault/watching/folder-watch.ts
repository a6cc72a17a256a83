import { existsSync } from 'node:fs'
import { NO_WORK_FOLDERS } from '../../base/folder-tree.ts'
import {
  changesAreHeard,
  IDLE_CEIL_MS,
  IDLE_DEFAULT_MS,
  IDLE_FLOOR_MS,
  markOverflow,
  persistedIdleFor,
  setQuietTime,
  stopQuietTimer,
} from '../copy/cycle/quiet-time.ts'
import { scheduleCycle } from '../copy/cycle/version-cycle.ts'
import { tellTreeChanged } from '../engine/buses.ts'
import { runtimeOf } from '../turns/runtime.ts'
import { armFollow, disarmFollow } from './follow-tick.ts'
import { startDoorbell, stopDoorbell } from './project-doorbell.ts'
import { watchTree } from './watch-tree.ts'
import { closeWatch, watches } from './watched.ts'

/** How a project's folder is watched. */
export type WatchSpec = { path: string; autoVersion: boolean; idleMs?: number | undefined }

const SKIPPED: ReadonlySet<string> = new Set(NO_WORK_FOLDERS)
const SKIPPED_ENDS = /\.(?:log|tmp)$/

const specs = new Map<string, WatchSpec>()

/**
 * Keeps a project alive: its folder is watched, an owed push is retried, and its news from the vault are heard. A
 * project that makes its saves by itself goes on doing so until `stopWatcher`.
 */
export function startWatcher(spec: WatchSpec): void {
  const { path } = spec
  const idleMs = spec.idleMs ?? persistedIdleFor(path) ?? IDLE_DEFAULT_MS
  setQuietTime(path, Math.min(IDLE_CEIL_MS, Math.max(IDLE_FLOOR_MS, idleMs)))
  const autoVersion = spec.autoVersion || specs.get(path)?.autoVersion === true
  specs.set(path, { ...spec, autoVersion })
  // One that another process has just made or moved has no record here yet, and only what has one is saved.
  runtimeOf(path)
  if (!watches.has(path)) watchFolder(path)
  if (autoVersion) armFollow(path)
  startDoorbell(path)
}

export function stopWatcher(path: string): void {
  closeWatch(path)
  specs.delete(path)
  stopQuietTimer(path)
  disarmFollow(path)
  stopDoorbell(path)
}

/** A folder that cannot be watched is saved on other occasions. */
function watchFolder(path: string): void {
  if (!existsSync(path)) return
  try {
    watches.set(
      path,
      watchTree(
        path,
        name => SKIPPED.has(name),
        changed => heard(path, changed),
      ),
    )
    changesAreHeard(path)
  } catch (error) {
    console.warn(`[watch] ${path} is not watched: ${(error as Error).message}`)
  }
}

function heard(path: string, changed: string | undefined): void {
  if (changed !== undefined && SKIPPED_ENDS.test(changed)) return
  tellTreeChanged(path)
  if (!specs.get(path)?.autoVersion) return
  if (changed === undefined) markOverflow(path, 'watch')
  scheduleCycle(path, changed === undefined ? [] : [changed])
}

export function resetForTests(): void {
  for (const path of [...specs.keys()]) stopWatcher(path)
}
