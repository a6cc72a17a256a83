import { basename } from 'node:path'
import { isFolder } from '../../base/is-folder.ts'
import { realPlace } from '../../install/path-key.ts'
import { manifestName } from '../projects/manifest.ts'
import { givenName } from '../projects/project-names.ts'
import { loadProjects } from '../projects/projects-file.ts'
import { importRoot } from './first-save.ts'
import { rootClash } from './folder-refusal.ts'
import { movedHere, movedInRegistry } from './moved-in-registry.ts'
import type { Called } from './project-name-here.ts'
import { registerProject } from './register-project.ts'

type Done = { ok: true } | { ok: false; error: string }

/** Registers an existing folder as a project; one that was moved goes on as the project it was, with its settings. */
export async function addFolder(
  folder: string,
  options: Partial<Called> & { awaitImport?: boolean } = {},
): Promise<Done> {
  const path = realPlace(folder)
  if (!isFolder(path)) return { ok: false, error: 'folder not found' }
  const clash = rootClash(loadProjects(), path)
  if (clash) return { ok: false, error: clash }
  const { awaitImport, ...known } = options
  const wished = givenName(known.name ?? '')
  const name = wished || basename(path)
  // One that was renamed still says what its project is called.
  const moved = movedHere(path, wished || (manifestName(path) ?? name))
  const saved = moved ? movedInRegistry(moved.path, path) : registerProject(path, name, known)
  if (!saved.ok) return saved
  const imported = importRoot({ path, autoVersion: moved?.autoVersion === true, idleMs: moved?.idleMs })
  if (!awaitImport) {
    // What goes wrong stands in the project's status.
    imported.catch(() => {})
    return { ok: true }
  }
  try {
    await imported
    return { ok: true }
  } catch (error) {
    return { ok: false, error: `the import failed: ${(error as Error).message}` }
  }
}
