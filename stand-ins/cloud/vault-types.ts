import type { Refusal } from '../store/frames.ts'
import type { Obliterated } from '../store/obliterate.ts'

/**
 * The store of all projects, and below what it and the cloud around it say to each other. All reads and writes of a
 * repository are synchronous; what a call returned is on disk.
 */
export type Vault = {
  /** Undefined when no repository of this id was ever made. */
  repository(id: string): VaultRepository | undefined
  /** The repository of this id, made when it is not there. */
  create(id: string): VaultRepository
  ids(): string[]
  close(): void
}

/* What the cloud answers while the engine asks */

export type VaultAccess = {
  /** Whether a token was made by this cloud; from anybody else only a short question is read. */
  knows?(token: string | undefined): boolean
  /** Who holds this token, and may it do this? Asked at the start of every request, for linked projects too. */
  enter(visit: Visit): Entry | Promise<Entry>
  /** May this push land, and what happens when its branch has moved on? Asked once the saves are known. */
  judge(push: PushAsked): PushJudgement | Promise<PushJudgement>
  /** A branch has moved: ring `head` (and `superposed`). Called after the move is on disk. */
  moved(move: BranchMove): void
  /** A push was taken to be merged later: call `land` with its save when its time has come. */
  accepted(push: AcceptedPush): void
}

export type Visit = {
  token: string | undefined
  /** `create` comes with both a repository and an address; the others with one of them. */
  purpose: 'create' | 'read' | 'push'
  repository?: string
  address?: string
}

export type Entry = { ok: true; repository: string; account: string } | { ok: false; why: Refusal }

export type PushAsked = {
  repository: string
  account: string
  token: string | undefined
  branch: string
  branchName: string
  /** The vault's newest save of the branch, and the one that the push brings. */
  before: string | undefined
  head: string
  /** The saves that no branch of the vault has yet, oldest first. */
  saves: VaultSave[]
  /** What the push changes against `before` (against nothing for a first push). */
  changes: VaultChange[]
  /** The branch holds saves that the push does not know. */
  behind: boolean
  /** Paths that both sides changed; only when `behind`. */
  clashes: string[]
}

export type PushJudgement =
  /**
   * `whenBehind`: `merge` (the default) merges at once, and refuses a clash; `later` accepts the push and calls
   * `accepted`; `diverged` refuses it as a branch that moved on.
   */
  | { take: true; whenBehind?: 'merge' | 'later' | 'diverged' }
  /** The words of the refusal, one line, printed as they stand. */
  | { take: false; message: string }

export type BranchMove = {
  repository: string
  /** Who pushed; for a save landed later, who had pushed it. */
  account: string
  branch: string
  branchName: string
  before: string | undefined
  head: string
  number: number
  /** Accepted saves that were merged by this move, and those whose clash was kept side by side. */
  merged: string[]
  superposed: string[]
  superposedPaths: string[]
}

export type AcceptedPush = { repository: string; account: string; branch: string; save: string }

/* What the cloud reads for its routes */

export type VaultRepository = {
  id: string
  branches(): VaultBranch[]
  /** By id or by name; a deleted branch only by id. */
  branch(idOrName: string): VaultBranch | undefined
  deleteBranch(id: string): void
  /** By full id, or by 6 and more leading digits. */
  save(id: string): VaultSave | undefined
  /** The save of this number on a branch's line of first parents. */
  saveByNumber(branch: string, number: number): VaultSave | undefined
  /** Newest first along first parents, from a branch's newest save or from the save named. */
  history(from: { branch: string } | { save: string }, limit: number): VaultSave[]
  /** Whether `head` is `save` or has it among its ancestors, through both parents. */
  holds(head: string, save: string): boolean
  /** From one save to another; `from` undefined compares with an empty project. */
  changes(from: string | undefined, to: string): VaultChange[]
  /** Every file of a save, in the order of its path. */
  files(save: string): VaultFile[]
  /** One level of a save: files, and folders with all below them. Undefined when there is no such folder. */
  folder(save: string, path: string): VaultFolder | undefined
  file(save: string, path: string): VaultFile | undefined
  /** How long a file's content is, whatever its save says of it. Undefined when it was erased. */
  length(file: VaultFile): number | undefined
  /** Whether the vault's disk has lost a file's content, which nobody has erased. */
  isLost(file: VaultFile): boolean
  /** The bytes of a file, or of a part of it (`end` is not included). Undefined when its content was erased. */
  read(file: VaultFile, start?: number, end?: number): Buffer | undefined
  /** The bytes of all files of a save. */
  size(save: string): number
  links(save: string): VaultLink[]
  /** Merges an accepted push onto its branch, or keeps its clashes side by side, and calls `moved`. */
  land(push: AcceptedPush, access: VaultAccess): void
  /** Takes the content of these paths out of every save. Saves keep their ids, numbers and lists. */
  obliterate(paths: string[]): Obliterated
}

export type VaultBranch = {
  id: string
  name: string
  /** Undefined while the branch has no save. */
  latest: string | undefined
  number: number
  /** Where the branch began: the parent branch and its save. */
  start: { branch: string; save: string } | undefined
  deleted: boolean
}

export type VaultSave = {
  id: string
  number: number
  /** The older save of its line, then the merged-in one. */
  parents: string[]
  branch: string
  message: string
  createdBy: string | undefined
  timestamp: number
  /** Every other pair that the save carries, such as `velloran.by`. */
  metadata: Record<string, string>
}

export type VaultFile = { path: string; id: string; hash: string; size: number; executable?: true }
export type VaultFolder = { folders: { path: string; size: number }[]; files: VaultFile[] }
export type VaultChange = { path: string; action: 'add' | 'modify' | 'delete' | 'move'; from?: string; id: string }
export type VaultLink = { path: string; project: string; source: string; branch: string; pin: string | undefined }
