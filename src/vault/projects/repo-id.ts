/** The folder's repository id, remembered once it has one; null for a folder that is no copy. */
export function repoIdOf(_folder: string): string | null {
  throw new Error('not built')
}

/** To be called after anything that may give a folder a new repository. */
export function forgetRepoId(_folder: string): void {
  throw new Error('not built')
}
