import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonOr, writeJsonAtomic } from '../../base/json-file.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { DOT, hasDot, vaultDir } from '../engine/vault-paths.ts'
import { repositoriesHere } from '../projects/cloud-address.ts'
import { projectOf, projectsNow } from '../projects/projects-file.ts'

const KEPT = 500

/**
 * Whether a folder brings the history of a project that this computer never had. Somebody may have made it to do harm, so
 * nothing opens it before its person says yes.
 */
export function hasStrangeHistory(folder: string): boolean {
  if (!hasDot(folder) || readdirSync(join(folder, DOT)).length === 0 || projectOf(projectsNow(), folder)) return false
  const id = repoIdAt(folder)
  return id === null || !(repositoriesHere(projectsNow()).has(id) || leftProjects().includes(id))
}

/** Remembers a project that goes off the list, so that its folder can be taken up again without a question. */
export function rememberLeft(folder: string): void {
  const id = repoIdAt(folder)
  if (id === null || leftProjects().includes(id)) return
  try {
    mkdirSync(vaultDir(), { recursive: true })
    writeJsonAtomic(leftFile(), [...leftProjects(), id].slice(-KEPT))
  } catch {
    // The person is asked, then.
  }
}

function leftProjects(): unknown[] {
  const left = readJsonOr<unknown>(leftFile(), [])
  return Array.isArray(left) ? left : []
}

function leftFile(): string {
  return join(vaultDir(), 'left-projects.json')
}
