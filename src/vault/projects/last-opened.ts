/*
 * Keeps in the projects file which project was opened last, with its time and tab. `markOpened`
 * writes the path that `lastOpenFor` later checks against the list.
 */
import { isRecent } from '../../base/times.ts'
import { PROJECT_TABS, type ProjectsFile, type ProjectTab } from './project-record.ts'
import {
  changeProject,
  loadProjects,
  NO_PROJECT,
  type ProjectsSaved,
  projectOf,
  saveProjects,
} from './projects-file.ts'

const OPENED_AGAIN_MS = 60_000

export function markOpened(path: string): ProjectsSaved {
  const file = loadProjects()
  const record = projectOf(file, path)
  if (!record) return NO_PROJECT
  const now = Date.now()
  // Reopening the same project within 60 seconds writes nothing; opening A, B, then A saves again,
  // since `lastOpen` names B by then.
  const again = file.lastOpen?.path === record.path && isRecent(record.openedAt ?? 0, OPENED_AGAIN_MS, now)
  if (again) return { ok: true }
  file.lastOpen = { path: record.path }
  record.openedAt = now
  return saveProjects(file)
}

export function rememberTab(path: string, tab: string): ProjectsSaved {
  // This check is what the cast below rests on.
  if (!PROJECT_TABS.some(known => known === tab)) return { ok: false, error: 'there is no such tab' }
  return changeProject(path, record => {
    record.lastTab = tab as ProjectTab
  })
}

/** The project last opened in the window, while it is still one. */
export function lastOpenFor(file: Readonly<ProjectsFile>): { path: string | null } {
  const last = file.lastOpen?.path
  return { path: file.projects.some(record => record.path === last) ? (last ?? null) : null }
}
