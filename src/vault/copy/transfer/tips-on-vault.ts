import { repoIdAt } from '../../engine/repo-id-at.ts'
import { branchGraph, readBranchListVault } from '../../history/branch-list.ts'

/** Whether every named branch's newest save here is also the vault's newest. */
export async function tipsOnVault(root: string, branches: string[]): Promise<boolean> {
  try {
    await readBranchListVault(root, repoIdAt(root) ?? undefined)
    const graph = await branchGraph(root)
    return branches.every(name => {
      const branch = graph.get(name)
      return branch?.latest !== undefined && branch.latest === branch.remoteLatest
    })
  } catch {
    return false
  }
}
