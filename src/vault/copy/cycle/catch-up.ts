/** Moves a copy to its branch's newest save, keeps the person's edits, and saves them. */
export async function catchUp(_root: string): Promise<{ ok: boolean; error?: string; saved?: boolean }> {
  throw new Error('not built')
}
