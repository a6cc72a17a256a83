import type { ProjectsFile } from './project-record.ts'

/** The project's cloud address; one made here is recorded as soon as the folder has a repository. */
export function slugFor(_folder: string): string {
  throw new Error('not built')
}

/** A new address made of the project's name and a random tail. */
export function mintSlug(_folder: string): string {
  throw new Error('not built')
}

/** Records a repository's address and saves the file. */
export function recordAddress(_file: ProjectsFile, _repository: string, _slug: string): void {
  throw new Error('not built')
}

/** Removes a repository's address from the file, which the caller saves. */
export function forgetAddress(_file: ProjectsFile, _repository: string): void {
  throw new Error('not built')
}

/** Drops the addresses that no listed project owns; answers how many. The caller saves the file. */
export function pruneSlugRows(_file: ProjectsFile): number {
  throw new Error('not built')
}
