/** Makes and registers a new empty project, in the folder given or in one of its own. */
export function createProject(
  _name: string,
  _folder?: string,
): { ok: true; path: string } | { ok: false; error: string } {
  throw new Error('not built')
}
