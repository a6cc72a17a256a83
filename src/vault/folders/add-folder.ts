export type Done = { ok: true } | { ok: false; error: string }

/** Registers an existing folder as a project. */
export async function addFolder(
  _folder: string,
  _options: { name?: string; awaitImport?: boolean } = {},
): Promise<Done> {
  throw new Error('not built')
}
