/** One changed file of a project, as the project status reports it. */
export type ChangedFile = { path: string; rel: string; change: string; root: string; rootLabel: string }

export type StagedChanges =
  | { ok: true; staged: ChangedFile[]; unstaged: ChangedFile[]; partial?: boolean }
  | { ok: false; staged: []; unstaged: []; error: string }

/** The changed files, split by whether the staging list holds them. */
export async function stagedChanges(_root: string): Promise<StagedChanges> {
  throw new Error('not built')
}

/** Adds the changed files that the names select to the staging list. */
export async function stagePaths(
  _root: string,
  _names: readonly string[],
): Promise<{ ok: true; staged: number; unknown?: string[] } | { ok: false; error: string }> {
  throw new Error('not built')
}

export async function unstagePaths(
  _root: string,
  _names: readonly string[],
): Promise<{ ok: true; unstaged: number; unknown?: string[] } | { ok: false; error: string }> {
  throw new Error('not built')
}
