import { pathKey } from '../../install/path-key.ts'
import { hasDot } from '../engine/vault-paths.ts'
import { manifestName } from '../projects/manifest.ts'
import { loadProjects, type ProjectsSaved, saveProjects } from '../projects/projects-file.ts'
import { importRoot } from './first-save.ts'
import type { Called } from './project-name-here.ts'
import { markOwnHistory } from './strange-history.ts'
import { writeManifest } from './write-manifest.ts'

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
