import type { CloudProjectEntry, ListMode } from '../cloud/cloud-list.ts'
import type { SaveRow } from '../engine/history-records.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import type { ProjectRuntime } from '../projects/runtime.ts'

export type IncomingSave = Pick<SaveRow, 'date' | 'message' | 'author' | 'branchId' | 'parents' | 'by' | 'agent'> & {
  label: string
  sha: string
  rev: number
}

type Shown = Pick<ProjectRuntime, 'status' | 'detail' | 'lastVersionAt' | 'versionCount' | 'conflictFiles'>

export type ProjectEntry = ProjectRecord &
  Shown & {
    behindAt?: number
    hostedRefreshedAt?: number
    incoming: IncomingSave[] | null
    checkedAt: number | null
    incomingError: string | null
    roots: [{ path: string } & Shown]
  }

export type Suggestion = { path: string; name: string; lastActiveTs?: number }

export type ProjectsState = {
  lastOpen: { path: string | null }
  projects: ProjectEntry[]
  suggestions?: Suggestion[]
  /** The cloud projects without a copy here; null when the cloud's list is not known. */
  cloudOnly?: CloudProjectEntry[] | null
  cloudError?: string
}

/** Every project with its status, the most recent first. */
export async function getProjectsState(_options: { cloud?: ListMode } = {}): Promise<ProjectsState> {
  throw new Error('not built')
}
