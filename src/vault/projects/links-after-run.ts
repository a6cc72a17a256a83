/** After a sync or clone: notes the locked links and fills those that are no longer locked. */
export async function linksAfterTransfer(_root: string, _args: readonly string[], _output: string): Promise<void> {
  throw new Error('not built')
}

/** After a push of a copy with links: its token must be minted anew. */
export async function afterLinkedPush(_root: string, _args: readonly string[]): Promise<void> {
  throw new Error('not built')
}
