import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import type { Unheld } from '../../src/vault/engine/unheld.ts'
import { hasDot } from '../../src/vault/engine/vault-paths.ts'
import {
  addFolder,
  createProject,
  getProjectsState,
  removeProject,
  setFirstVersionMessage,
  vaultPosition,
} from '../../src/vault/index.ts'
import { manifestName } from '../../src/vault/projects/manifest.ts'
import { projectOf, projectsNow } from '../../src/vault/projects/projects-file.ts'
import { runtime, waitForCycleSlot } from '../../src/vault/turns/runtime.ts'
import { drawProgress } from '../answers/progress-line.ts'

export type Made =
  { ok: true; path: string; name: string; number: number | null; unheld: Unheld[] } | { ok: false; error: string }

/** Makes a folder a project, with its first save. One that could not be saved does not stay on the list. */
export async function makeProject(path: string, wish: { name?: string; message?: string } = {}): Promise<Made> {
  // A folder that was a project before keeps its name, which its other copies share.
  const name = wish.name ?? manifestName(path) ?? basename(path)
  if (wish.message) setFirstVersionMessage(path, wish.message)
  await dropUnfinished(path)
  drawProgress('saving the files')
  const added = existsSync(path) ? await addFolder(path, { name, awaitImport: true }) : createProject(name, path)
  if (!added.ok) return added
  await waitForCycleSlot(path)
  const entry = (await getProjectsState()).projects.find(project => project.path === path)
  if (entry?.status === 'error') {
    await removeProject(path)
    return { ok: false, error: entry.detail ?? 'the first save could not be made' }
  }
  const position = await vaultPosition(path)
  return {
    ok: true,
    path,
    name: entry?.name ?? name,
    number: position?.revisionNumber || null,
    unheld: runtime.get(path)?.unheld ?? [],
  }
}

/** A project whose making was cut short is made anew. */
async function dropUnfinished(path: string): Promise<void> {
  const record = projectOf(projectsNow(), path)
  if (record && !record.vaultAt && !(hasDot(path) && (await vaultPosition(path))?.revisionNumber)) {
    await removeProject(record.path)
  }
}
