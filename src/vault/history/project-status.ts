export type ChangedFile = {
  path: string
  rel: string
  change: 'A' | 'M' | 'D'
  root: string
  rootLabel: string
  from?: string
}

export type ProjectStatus =
  { ok: true; files: ChangedFile[]; partial?: true; remoteGone: boolean } | { ok: false; error: string }

/** Which files of a project differ from its current save. */
export async function projectStatusQuiet(project: string): Promise<ProjectStatus> {
  throw new Error('not built')
}
