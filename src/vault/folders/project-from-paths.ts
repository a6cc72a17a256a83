export type FromPaths = { ok: boolean; path?: string; adopted?: boolean; moved?: number; error?: string }

/** Makes, or takes, a folder as a project and moves files and folders into it. */
export async function projectFromPaths(_folder: string, _paths: string[], _name?: string): Promise<FromPaths> {
  throw new Error('not built')
}
