import type { ProjectsFile } from './project-record.ts'

export type FieldSet = { ok: true } | { ok: false; error?: string }

export function markOpened(_path: string): FieldSet {
  throw new Error('not built')
}

export function rememberTab(_path: string, _tab: string): FieldSet {
  throw new Error('not built')
}

/** The project last opened in the window, while it is still one. */
export function lastOpenFor(_file: Readonly<ProjectsFile>): { path: string | null } {
  throw new Error('not built')
}

export function setProjectIcon(_path: string, _icon: string): FieldSet {
  throw new Error('not built')
}

export function setProjectIconSeed(_path: string, _seed: string): FieldSet {
  throw new Error('not built')
}

/** Switches automatic saves; whoever watches folders hears of it. */
export function setAutoVersion(_path: string, _on: boolean): void {
  throw new Error('not built')
}

/** Sets the quiet time before an automatic save, within its bounds. */
export function setIdleThreshold(_path: string, _ms: number): void {
  throw new Error('not built')
}

export function setAutoPush(_path: string, _on: boolean): FieldSet {
  throw new Error('not built')
}

/** Notes that the vault holds no repository for this copy any more. */
export function markRemoteGone(_path: string): void {
  throw new Error('not built')
}

export function clearRemoteGone(_path: string): void {
  throw new Error('not built')
}

/** Records the project's repository id, from its folder or else from the engine. */
export async function ensureRepoId(_path: string): Promise<void> {
  throw new Error('not built')
}
