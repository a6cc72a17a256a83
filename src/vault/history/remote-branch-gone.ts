/** Whether the engine says that the project is gone from the vault. */
export async function remoteBranchGone(copy: string): Promise<boolean> {
  throw new Error('not built')
}
