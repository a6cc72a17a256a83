/*
 * Builds the answer that lists the projects: the saved record of each is joined with what
 * `runtime` holds in memory and with a look at the disk. `getProjectsState` does its waiting
 * first, for the cloud list and the suggestions, and then reads the registry and puts the answer
 * together without a pause. A folder that is away outranks the status in memory.
 */
import { existsSync } from 'node:fs'
import { type CloudProjectEntry, cloudList, cloudOnlyOf, type ListMode } from '../cloud/cloud-projects.ts'
import type { SaveRow } from '../engine/history-records.ts'
import { detailSaid } from '../engine/older-saves.ts'
import { hasDot } from '../engine/vault-paths.ts'
import { repositoriesHere } from '../projects/cloud-address.ts'
import { lastOpenFor } from '../projects/last-opened.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import { loadProjects } from '../projects/projects-file.ts'
import { type SoFar, soFarOf } from '../turns/progress.ts'
import { type ProjectRuntime, runtime } from '../turns/runtime.ts'
import { takeCloudNames } from './rename-project.ts'
import { getSuggestions, type Suggestion } from './suggestions.ts'

/** A save on the vault that a copy lacks. */
type IncomingSave = Pick<SaveRow, 'date' | 'message' | 'author' | 'branchId' | 'parents' | 'by' | 'agent'> & {
  label: string
  sha: string
  rev: number
}

type Shown = Pick<ProjectRuntime, 'status' | 'detail' | 'lastVersionAt' | 'versionCount' | 'conflictFiles'>

export type ProjectEntry = ProjectRecord &
  Shown & {
    soFar: SoFar | undefined
    behindAt?: number
    hostedRefreshedAt?: number
    incoming: IncomingSave[] | null
    checkedAt: number | null
    incomingError: string | null
    roots: [{ path: string } & Shown]
  }

/**
 * A field that is absent was not asked for or does not apply, which differs from a `cloudOnly` of
 * null.
 */
export type ProjectsState = {
  lastOpen: { path: string | null }
  projects: ProjectEntry[]
  suggestions?: Suggestion[]
  /** The cloud projects without a copy here; null when the cloud's list is not known. */
  cloudOnly?: CloudProjectEntry[] | null
  cloudError?: string
}

/** Every project with its status, the most recent first. */
export async function getProjectsState(options: { cloud?: ListMode } = {}): Promise<ProjectsState> {
  const mode = options.cloud ?? 'none'
  const listed = mode === 'none' ? undefined : await cloudList.get(mode)
  // Comes before the registry is read, so that whatever it changes there is already in this
  // answer.
  if (listed?.body) takeCloudNames(listed.body)
  // Nothing is waited for once the projects are read: a newer answer would come first, and this one take its place.
  const known = loadProjects().projects.map(({ path }) => path)
  // Suggestions are looked up only while there is at most one project.
  const suggestions = known.length <= 1 ? await getSuggestions(known) : undefined
  const file = loadProjects()
  const state: ProjectsState = {
    lastOpen: lastOpenFor(file),
    projects: [...file.projects].sort((a, b) => recency(b) - recency(a)).map(entryOf),
  }
  // The count is checked again, since projects may have been added during the wait.
  if (suggestions && file.projects.length <= 1) state.suggestions = suggestions
  // A `body` of null passes through as null, so an unknown list is not mistaken for an empty one.
  if (listed) state.cloudOnly = listed.body && cloudOnlyOf(listed.body, repositoriesHere(file))
  if (listed?.error) state.cloudError = listed.error
  return state
}

/**
 * The latest of three times counts: added at 100, never opened and last saved at 300 gives 300.
 */
function recency({ path, openedAt = 0, addedAt = 0 }: ProjectRecord): number {
  return Math.max(openedAt, runtime.get(path)?.lastVersionAt ?? 0, addedAt)
}

function entryOf(record: ProjectRecord): ProjectEntry {
  const entry = runtime.get(record.path)
  const shown = shownOf(record, entry)
  return {
    ...record,
    ...shown,
    soFar: soFarOf(record.path),
    behindAt: entry?.behindAt,
    hostedRefreshedAt: entry?.hostedAt,
    incoming: entry?.incoming?.map(incomingOf) ?? null,
    checkedAt: entry?.incomingAt ?? null,
    incomingError: entry?.incomingError ?? null,
    roots: [{ path: record.path, ...shown }],
  }
}

/**
 * Being away overrides even `ready`, while the counts and times last known stay. A project without
 * an entry in memory counts as ready.
 */
function shownOf(record: ProjectRecord, entry: ProjectRuntime | undefined): Shown {
  const away = whyAway(record)
  return {
    status: away ? 'error' : (entry?.status ?? 'ready'),
    detail: away ?? detailSaid(entry?.detail),
    lastVersionAt: entry?.lastVersionAt,
    versionCount: entry?.versionCount,
    conflictFiles: entry?.conflictFiles,
  }
}

/**
 * A row with version 7 becomes label `v7` and `rev` 7, and its `signature` is passed on as `sha`.
 */
function incomingOf(row: SaveRow): IncomingSave {
  const { version, signature, date, message, author, branchId, parents, by, agent } = row
  return { label: `v${version}`, sha: signature, date, message, author, rev: version, branchId, parents, by, agent }
}

/** Why a project is not where it was. The folder in which its drive appears may stay, empty, when the drive goes. */
export function whyAway({ path, repoId }: Readonly<ProjectRecord>): string | undefined {
  if (!existsSync(path)) return 'folder not found'
  // Without a `repoId` there is no known history to miss, so an existing folder is enough.
  if (!repoId || hasDot(path)) return undefined
  return 'its history is not in this folder now: if it lies on a drive that was taken out, connect that again'
}
