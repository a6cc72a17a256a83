import type { SaveRow } from './save-row.ts'

export type Outgoing = { ok: true; branch: string; published: boolean; unsent: number | null; saves: SaveRow[] }

/** This person's saves on the current branch that no push has sent yet. */
export async function outgoing(copy: string): Promise<Outgoing> {
  throw new Error('not built')
}

/** The saves of the current branch from the newest back to the first dated before the time. */
export async function unsentRange(copy: string, since: number): Promise<SaveRow[] | null> {
  throw new Error('not built')
}
