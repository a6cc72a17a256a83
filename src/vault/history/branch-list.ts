import type { BranchEntry, BranchGraph } from '../engine/history-records.ts'

export type { BranchAnswer, BranchEntry, BranchGraph, BranchNode } from '../engine/history-records.ts'

export type BranchList = { out: BranchEntry[]; raw: string }

/** The branches as the engine lists them. */
export async function readBranchList(copy: string, offline: boolean, repoId?: string): Promise<BranchList> {
  throw new Error('not built')
}

/** The engine's branches with the vault's merged in. */
export async function readBranchListVault(copy: string, repoId?: string, justCloned = false): Promise<BranchList> {
  throw new Error('not built')
}

/** What the copy's own branches hang on; empty when the engine lists none. */
export async function branchGraph(copy: string): Promise<BranchGraph> {
  throw new Error('not built')
}
