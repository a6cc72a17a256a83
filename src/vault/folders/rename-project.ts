export type Renamed = { ok: true } | { ok: false; error: string; code?: string }

/** Gives a project a new name, on the site too when it is hosted. */
export async function renameProject(_path: string, _name: string): Promise<Renamed> {
  throw new Error('not built')
}
