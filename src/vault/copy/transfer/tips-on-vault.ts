import { readBranchListVault } from '../../history/read-branches.ts'

/** Whether each branch's newest save here is also the vault's newest. */
export async function tipsOnVault(root: string, branches: string[]): Promise<boolean> {
  try {
    const { graph } = await readBranchListVault(root)
    return branches.every(name => {
      const { latest, remoteLatest } = graph.get(name) ?? {}
      return latest !== undefined && latest === remoteLatest
    })
  } catch {
    return false
  }
}
