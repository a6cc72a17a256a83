/** Whether each branch's newest save here is also the vault's newest. */
export async function tipsOnVault(copy: string, branches: string[]): Promise<boolean> {
  throw new Error('not built')
}
