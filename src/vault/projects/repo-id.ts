import { resolve } from 'node:path'
import { copyStatus } from '../engine/copy-status.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { changeProject, isPublished, recordAt } from './projects-file.ts'

const ids = new Map<string, string>()

/** Cloud addresses of folders that have no repository yet, by resolved folder; the first one is made under it. */
export const pendingAddresses = new Map<string, string>()

/** The folder's repository id, the last known one while it cannot be read; null for a folder that is no copy. */
export function repoIdOf(folder: string): string | null {
  const root = resolve(folder)
  // Read each time: another process may have given the folder a new repository.
  const id = repoIdAt(root) ?? ids.get(root)
  if (id) ids.set(root, id)
  return id ?? null
}

/** The repository id of a project that has a cloud copy; null for any other. */
export function publishedId(root: string): string | null {
  return isPublished(resolve(root)) ? repoIdAt(root) : null
}

/** To be called after anything that may give a folder a new repository. */
export function forgetRepoId(root: string): void {
  forgetRepoIdMemo(root)
  pendingAddresses.delete(resolve(root))
}

/** Forgets the last known id, but keeps the address under which the folder's repository is made. */
export function forgetRepoIdMemo(root: string): void {
  ids.delete(resolve(root))
}

/** Records the project's repository id, from its folder or else from the engine. */
export async function ensureRepoId(path: string): Promise<void> {
  if (!recordAt(path)) return
  const id = repoIdOf(path) ?? (await repoIdSaid(path))
  if (!id) return
  changeProject(path, record => {
    record.repoId = id
  })
}

async function repoIdSaid(path: string): Promise<string | undefined> {
  const { ok, repository } = await copyStatus(path)
  return ok ? repository : undefined
}

export function resetForTests(): void {
  ids.clear()
  pendingAddresses.clear()
}
