import { branchGraph, readBranchListVault } from '../../history/branch-list.ts'

/** Whether each branch's newest save here is also the vault's newest. */
export async function tipsOnVault(copy: string, branches: string[]): Promise<boolean> {
  try {
    await readBranchListVault(copy)
    const graph = await branchGraph(copy)
    return branches.every(name => {
      const { latest, remoteLatest } = graph.get(name) ?? {}
      return latest !== undefined && latest === remoteLatest
    })
  } catch {
    return false
  }
}
