import { readPosition } from '../history/position.ts'

/** The id of the branch that a copy is on, in lower case; null when it cannot be read. */
export async function branchOfCopy(root: string): Promise<string | null> {
  const position = await readPosition(root).catch(() => null)
  return position?.branchId?.toLowerCase() ?? null
}

/** Whether a copy is still on a branch, as far as that can be told. */
export async function isOnBranch(root: string, branch: string): Promise<boolean> {
  const now = await branchOfCopy(root)
  return now === null || now === branch.toLowerCase()
}
