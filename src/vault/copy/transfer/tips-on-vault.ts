/** Whether every named branch's newest save here is also the vault's newest. */
export async function tipsOnVault(root: string, branches: string[]): Promise<boolean> {
  throw new Error(`not built: ${root} ${branches}`)
}
