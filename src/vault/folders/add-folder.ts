import { existsSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { isFolder } from '../../base/files-and-folders.ts'
import { plainLine } from '../../base/plain-text.ts'
import { pathKey, realPlace } from '../../install/path-key.ts'
import { isHistoryDamaged } from '../engine/copy-status.ts'
import { hasDot, repoIdAt } from '../engine/vault-paths.ts'
import { manifestName } from '../projects/manifest.ts'
import { freeNameIn, givenName, uniqueNameIn } from '../projects/project-names.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import { loadProjects, type ProjectsSaved, projectsNow, saveProjects } from '../projects/projects-file.ts'
import { markOwnHistory } from '../projects/strange-history.ts'
import { archiveHistory } from './archive-history.ts'
import { importRoot } from './first-save.ts'
import { halfMadeRefusal } from './folder-for-copy.ts'
import { hasOwnFiles, rootClash } from './folder-refusal.ts'
import { movedHere, movedInRegistry } from './move-project.ts'
import { removeProject } from './remove-project.ts'
import { writeManifest } from './rename-project.ts'

type Done = { ok: true } | { ok: false; error: string }

/** Registers an existing folder as a project; one that was moved goes on as the project it was, with its settings. */
export async function addFolder(
  folder: string,
  options: Partial<Called> & { awaitImport?: boolean } = {},
): Promise<Done> {
  const path = realPlace(folder)
  if (!isFolder(path)) return { ok: false, error: 'folder not found' }
  const halfMade = halfMadeRefusal(path)
  if (halfMade) return { ok: false, error: halfMade }
  const isDamaged = hasDot(path) && (await isHistoryDamaged(path))
  const file = loadProjects()
  const lost = file.projects.find(record =>
    isDamaged ? pathKey(record.path) === pathKey(path) : hasLostHistory(record, path),
  )
  const clash = rootClash({ ...file, projects: file.projects.filter(record => record !== lost) }, path)
  if (clash) return { ok: false, error: clash }
  if (lost) await removeProject(lost.path)
  // The folder begins a new one, and the other stays in reach.
  if (isDamaged) await archiveHistory(path)
  const { awaitImport, ...given } = options
  const wished = givenName(given.name ?? '')
  const known = wished === '' && !lost ? calledHere(path) : given
  const name = wished || (known.name ?? lost?.name ?? basename(path))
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

/** Whether a project's history was deleted from this folder, which can begin a new one. An empty one may be a drive's that is out. */
function hasLostHistory({ path, repoId }: ProjectRecord, folder: string): boolean {
  return pathKey(path) === pathKey(folder) && repoId !== undefined && !hasDot(path) && hasOwnFiles(path)
}

/** Puts a folder on the list of projects, with saves made by hand. */
export function registerProject(root: string, name: string, known: Partial<Called> = {}): ProjectsSaved {
  const file = loadProjects()
  const record = { path: root, ...known, name, autoVersion: false, addedAt: Date.now(), shareMode: 'manual' }
  // A project whose folder is gone may still be listed at this place.
  file.projects = [...file.projects.filter(other => pathKey(other.path) !== pathKey(root)), record]
  const saved = saveProjects(file)
  if (saved.ok) markOwnHistory(root)
  // A copy's manifest is everybody's, and says the project's name already.
  if (saved.ok && !(hasDot(root) && manifestName(root))) writeManifest(record)
  return saved
}

/** Imports a registered folder while its caller goes on; what went wrong stands in the project's status. */
export function beginImport(root: string): void {
  importRoot({ path: root, autoVersion: false }).catch(() => {})
}

type Called = Pick<ProjectRecord, 'name' | 'copyLabel' | 'lastCloudName'>

/** What a folder is called here once it is a project: as wished, else by a name that no other project has. */
export function calledHere(path: string, wished?: string): Called {
  // A folder that was a project before brings the name that its other copies share.
  const own = manifestName(path) ?? plainLine(basename(path))
  if (movedHere(path, wished ?? own)) return { name: wished ?? own }
  // That name is known, and does not take the place of the one given here.
  const known = hasDot(path) ? { lastCloudName: own } : {}
  if (wished !== undefined) return { name: wished, ...known }
  const file = projectsNow()
  if (otherCopies(path).length === 0) return { name: freeNameIn(file, givenName(own), path), ...known }
  const folder = basename(path)
  // Of two that are called the same, the folders around them tell which is which.
  const copyLabel = folder === own ? basename(dirname(path)) : folder
  return { name: uniqueNameIn(file, `${own} (${copyLabel})`), copyLabel, ...known }
}

/** The other projects on this computer that share a folder's history. */
export function otherCopies(path: string): Readonly<ProjectRecord>[] {
  const id = hasDot(path) ? repoIdAt(path) : null
  if (id === null) return []
  return projectsNow().projects.filter(
    other => other.repoId === id && pathKey(other.path) !== pathKey(path) && existsSync(other.path),
  )
}
