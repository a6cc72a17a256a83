import { boundedQuietTime, setQuietTime } from '../copy/saves/quiet-time.ts'
import { changeProject, NO_PROJECT, type ProjectsSaved, recordAt } from '../projects/projects-file.ts'
import { watchAs } from '../watching/folder-watch.ts'

/** Switches automatic saves. The folder stays watched without them, or nobody would hear of what waits to be saved. */
export function setAutoVersion(root: string, on: boolean): ProjectsSaved {
  const record = recordAt(root)
  if (!record) return NO_PROJECT
  const saved = changeProject(root, changed => {
    changed.autoVersion = on
  })
  if (saved.ok) watchAs({ path: root, autoVersion: on, idleMs: record.idleMs })
  return saved
}

/** Sets the quiet time before an automatic save, within its bounds. */
export function setIdleThreshold(root: string, ms: number): ProjectsSaved {
  const idleMs = boundedQuietTime(ms)
  if (Number.isNaN(idleMs)) return { ok: false, error: 'that is not a time' }
  const saved = changeProject(root, record => {
    record.idleMs = idleMs
  })
  if (saved.ok) setQuietTime(root, idleMs)
  return saved
}
