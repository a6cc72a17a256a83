import { copyStatus } from '../engine/copy-status.ts'
import { remoteGoneWords } from '../engine/gone-from-vault.ts'
import { engineSaid } from '../engine/said.ts'

/** Whether the engine says that the project is gone from the vault. */
export async function remoteBranchGone(root: string): Promise<boolean> {
  const { out, branch } = await copyStatus(root, { offline: false })
  // Another branch than main that the vault lacks was never pushed: that says nothing of the project.
  const ownBranchOnly = engineSaid(out, 'branch is gone there') && branch !== 'main'
  return remoteGoneWords(out) && !ownBranchOnly
}
