import type { SaveRow } from '../engine/history-records.ts'
import type { Unsavable } from '../engine/output/unsavable.ts'

/** What this process knows of a project while it runs. */
export type ProjectRuntime = {
  status: 'ready' | 'importing' | 'error' | 'conflict'
  /** The words shown with the status. */
  detail?: string
  /** An operation that must not overlap another runs on the project. */
  busy?: boolean
  /** An automatic push is owed, and tried again. */
  pushPending?: boolean
  /** Nobody asked for that push: it is owed only while the project sends its saves by itself. */
  isOwedBySelf?: boolean
  retryTries?: number
  retryAt?: number
  /** The save number of the copy's position. */
  versionCount?: number
  lastVersionAt?: number
  conflictFiles?: string[]
  /** Files kept side by side by the last clash. */
  superposed?: string[]
  /** Saves on the vault's branch that this copy lacks, newest first. */
  incoming?: SaveRow[]
  incomingAt?: number
  incomingBusy?: boolean
  /** Another look at them was asked for meanwhile. */
  incomingAgain?: boolean
  incomingError?: string
  /** Since when the copy is known to be behind the vault. */
  behindAt?: number
  /** When the last push reached the vault. */
  hostedAt?: number
  lastSave?: { number: number; signature: string }
  /** Into how many parts the last commit was split. */
  lastParts?: number
  /** What the last save that looked through the folder found and could not hold. */
  unsavable?: Unsavable[]
  refusal?: { code: 'mass_delete'; deleting: number; of: number | null }
}

/** The runtime records of this process, by the project's path as the projects file has it. */
export const runtime = new Map<string, ProjectRuntime>()

/** The project's runtime record, made when it has none. */
export function runtimeOf(path: string): ProjectRuntime {
  let entry = runtime.get(path)
  if (!entry) runtime.set(path, (entry = { status: 'ready' }))
  return entry
}

/** Notes what is shown of a project from now on, with its words or none. */
export function noteStatus(project: ProjectRuntime, status: ProjectRuntime['status'], detail?: string): void {
  project.status = status
  if (detail === undefined) delete project.detail
  else project.detail = detail
}

/** No push is owed any more: none is tried again, and why one was is told no longer. */
export function endOwedPush(project: ProjectRuntime): void {
  if (project.pushPending && project.status === 'ready') delete project.detail
  project.pushPending = false
  delete project.isOwedBySelf
  project.retryTries = 0
  delete project.retryAt
}

/** Forgets what is known of a project whose copy or place makes room for another. Whoever has the project keeps it. */
export function renewRuntime(path: string): void {
  const entry: Partial<ProjectRuntime> = runtimeOf(path)
  const { busy } = entry
  for (const field of Object.keys(entry)) delete entry[field as keyof ProjectRuntime]
  Object.assign(entry, { status: 'ready', busy })
}
