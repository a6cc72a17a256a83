import { recordAt } from '../projects/projects-file.ts'
import { runtimeOf } from '../turns/runtime.ts'
import { startWatcher } from '../watching/folder-watch.ts'

/**
 * After this process forgot what it knew of a project's old cloud copy: the project is still one here, and it goes on
 * being watched, saved and synced when it was.
 */
export function takeUpAgain(folder: string, wasWatched: boolean): void {
  const record = recordAt(folder)
  if (!record) return
  runtimeOf(folder)
  if (wasWatched) startWatcher({ path: folder, autoVersion: record.autoVersion === true, idleMs: record.idleMs })
}
