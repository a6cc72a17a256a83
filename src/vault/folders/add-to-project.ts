export type Added = { ok: true; at: string; copied?: true; from?: string } | { ok: false; error: string }

/** Moves a file or folder into a project; one of another project is copied. */
export async function addToProject(_project: string, _source: string): Promise<Added> {
  throw new Error('not built')
}
