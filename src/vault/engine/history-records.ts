/** One save in a history list. */
export type SaveRow = {
  version: number
  /** UTC, as in "Thu, 01 Jan 2026 09:30:00 +0000"; empty when the save carries no time. */
  date: string
  message: string
  description?: string
  signature: string
  root: string
  rootLabel: string
  /** The merged-in parent of a merge save. */
  merge?: string
  parents: string[]
  branchId?: string
  author?: string
  by?: 'person' | 'agent'
  bySource?: 'detected' | 'declared'
  agent?: string
  agentModel?: string
  agentName?: string
  agentSession?: string
  run?: number
  runMachine?: string
  branch?: string
  current?: true
  /** A save of the other side of an automatic merge. */
  side?: true
  clash?: 'opened' | 'settled'
  clashOpen?: true
  tags?: SaveRowTag[]
}

export type SaveRowTag = { tag: string; parents: string[]; colour?: string }

/** Where a copy stands. */
export type Position = {
  branchName: string
  branchId?: string
  /** The save the working files are on. */
  revision: string
  revisionNumber: number
  /** The copy's newest save of its branch. */
  tip: string
  tipNumber: number
  /** The vault's newest save of the branch, as this copy last learned it. */
  remote?: string
  remoteNumber?: number
}

/** What the engine's record of a copy's position tells. */
export type PositionRecord = {
  /** Null while the copy stands on no save. */
  position: Position | null
  /** The newest save of the branch here. */
  newestHere?: string
  /** How many saves the branch here is ahead by, when the vault itself was heard. */
  ahead?: number
  leftOut: LeftOutFile[]
}

/** A file of the copy's save that is not in the folder: its disk can't hold it, or the cloud has lost what it held. */
export type LeftOutFile = { path: string; isLost: boolean }

export type BranchEntry = {
  name: string
  current: boolean
  /** The branch exists only on the vault. */
  remote?: true
  /** The branch's newest save here differs from its newest save on the vault. */
  moved?: true
  /** The name of the branch it started from. */
  from?: string
}

export type BranchAnswer = { ok: true; branches: BranchEntry[] } | { ok: false; branches: []; error: string }

/** What a copy's own branches hang on, by branch name. */
export type BranchGraph = Map<string, BranchNode>

export type BranchNode = {
  id?: string
  latest?: string
  /** The save the branch started from. */
  parentSig?: string
  /** The id of the branch it started from. */
  parentId?: string
  remoteLatest?: string
  /** Somebody deleted the branch on the vault. */
  deletedOnVault?: true
}
