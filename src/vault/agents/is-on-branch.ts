import { branchIdOf } from '../history/position.ts'

/** Whether a copy is still on a branch, as far as that can be told. */
export async function isOnBranch(root: string, branch: string): Promise<boolean> {
  const now = await branchIdOf(root)
  return now === null || now === branch.toLowerCase()
}
