import { copyStatus } from './copy-status.ts'
import { remoteGoneWords } from './output/gone-from-vault.ts'

/** Whether the engine says that the project is gone from the vault. */
export async function remoteBranchGone(root: string): Promise<boolean> {
  const { out, branch } = await copyStatus(root, { offline: false })
  // Another branch than main that the vault lacks was never pushed: that says nothing of the project.
  const ownBranchOnly = /remote branch does not exist/i.test(out) && branch !== 'main'
  return remoteGoneWords(out) && !ownBranchOnly
}
