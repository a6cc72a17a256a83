import { recordAt } from '../projects/projects-file.ts'
import { runtimeOf } from '../turns/runtime.ts'
import { startWatcher } from '../watching/folder-watch.ts'

/**
 * After this process forgot what it knew of a project's old cloud copy: the project is still one here, and it goes on
 * being watched, saved and synced when it was.
 */
export function watchAgain(root: string, wasWatched: boolean): void {
  const record = recordAt(root)
  if (!record) return
  runtimeOf(root)
  if (wasWatched) startWatcher({ path: root, autoVersion: record.autoVersion === true, idleMs: record.idleMs })
}
