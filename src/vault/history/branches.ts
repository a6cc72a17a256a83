import type { BranchAnswer, BranchList } from './branch-list.ts'

/** A copy's branches. With `vault` the vault's own list is read before the answer. */
export async function branchesOf(copy: string, vault = false): Promise<BranchAnswer> {
  throw new Error('not built')
}

/** The branch list of a copy cloned a moment ago, or null when it cannot be read. */
export async function fetchAllBranches(copy: string, repoId: string): Promise<BranchList | null> {
  throw new Error('not built')
}

/** Keeps a branch list for the copy, in memory and in its project record. */
export async function keepBranches(copy: string, list: BranchList | null): Promise<void> {
  throw new Error('not built')
}
