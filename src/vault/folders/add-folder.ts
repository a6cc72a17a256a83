import { statSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import { loadProjects } from '../projects/projects-file.ts'
import { importRoot } from './import-root.ts'
import { beginImport, registerProject } from './register.ts'
import { rootClash } from './root-clash.ts'

export const NAME_MAX = 60

export type Done = { ok: true } | { ok: false; error: string }

/** Registers an existing folder as a project. */
export async function addFolder(folder: string, options: { name?: string; awaitImport?: boolean } = {}): Promise<Done> {
  const path = resolve(folder)
  if (!isFolder(path)) return { ok: false, error: 'folder not found' }
  const clash = rootClash(loadProjects(), path)
  if (clash) return { ok: false, error: clash }
  const saved = registerProject(path, options.name?.trim().slice(0, NAME_MAX) || basename(path))
  if (!saved.ok) return saved
  if (!options.awaitImport) {
    beginImport(path)
    return { ok: true }
  }
  try {
    await importRoot({ path, autoVersion: false })
    return { ok: true }
  } catch (error) {
    return { ok: false, error: `the import failed: ${(error as Error).message}` }
  }
}

export function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() === true
}
