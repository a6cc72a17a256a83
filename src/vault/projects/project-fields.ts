import { isRecent } from '../../base/recent.ts'
import { copyStatus } from '../engine/copy-status.ts'
import { PROJECT_TABS, type ProjectsFile, type ProjectTab } from './project-record.ts'
import { changeProject, loadProjects, projectOf, recordAt, saveProjects } from './projects-file.ts'
import { repoIdOf } from './repo-id.ts'

const OPENED_AGAIN_MS = 60_000

export type FieldSet = { ok: true } | { ok: false; error: string }

export const NO_PROJECT: FieldSet = { ok: false, error: 'project not found' }

export function markOpened(path: string): FieldSet {
  const file = loadProjects()
  const record = projectOf(file, path)
  if (!record) return NO_PROJECT
  const now = Date.now()
  const again = file.lastOpen?.path === record.path && isRecent(record.openedAt ?? 0, OPENED_AGAIN_MS, now)
  if (again) return { ok: true }
  file.lastOpen = { path: record.path }
  record.openedAt = now
  return saveProjects(file)
}

export function rememberTab(path: string, tab: string): FieldSet {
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

/** One or two characters shown as the project's icon; an empty text removes it. */
export function setProjectIcon(path: string, icon: string): FieldSet {
  return setText(path, 'icon', [...icon.trim()].slice(0, 2).join(''))
}

export function setProjectIconSeed(path: string, seed: string): FieldSet {
  return setText(path, 'iconSeed', seed.replace(/[^A-Za-z0-9_-]/g, '').slice(0, 24))
}

export function setAutoPush(path: string, on: boolean): FieldSet {
  return changeProject(path, record => {
    if (on) record.autoPush = true
    else delete record.autoPush
  })
}

/**
 * Notes that the vault holds no repository for this copy any more. An answer to a question asked before the cloud copy
 * was made, or brought back, says nothing of that one.
 */
export function markRemoteGone(path: string, askedAt = Date.now()): void {
  changeProject(path, record => {
    if ((record.vaultAt ?? 0) <= askedAt) record.remoteGoneAt ??= Date.now()
  })
}

export function clearRemoteGone(path: string): void {
  changeProject(path, record => {
    delete record.remoteGoneAt
  })
}

/** Records the project's repository id, from its folder or else from the engine. */
export async function ensureRepoId(path: string): Promise<void> {
  if (!recordAt(path)) return
  const id = repoIdOf(path) ?? (await repoIdSaid(path))
  if (!id) return
  changeProject(path, record => {
    record.repoId = id
  })
}

async function repoIdSaid(path: string): Promise<string | undefined> {
  const { ok, repository } = await copyStatus(path)
  return ok ? repository : undefined
}

function setText(path: string, field: 'icon' | 'iconSeed', text: string): FieldSet {
  if (!recordAt(path)) return NO_PROJECT
  return changeProject(path, record => {
    if (text) record[field] = text
    else delete record[field]
  })
}
