/** The save a sync must be pinned to; none when it is the vault's newest of the branch, which a plain sync brings. */
export async function pinOf(copy: string, save: string): Promise<string | undefined> {
  throw new Error('not built')
}
