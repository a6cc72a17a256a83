export type Relocated =
  { ok: true; path: string; leftover?: string } | { ok: false; error: string; blockers?: string[] }

/** Moves a project's folder to another place on disk. */
export async function relocateProject(_path: string, _target: string): Promise<Relocated> {
  throw new Error('not built')
}
