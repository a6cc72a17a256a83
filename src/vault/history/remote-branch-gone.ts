import { remoteGoneWords } from '../cloud/gone-words.ts'
import { copyStatus } from '../engine/copy-status.ts'

/** Whether the engine says that the project is gone from the vault. */
export async function remoteBranchGone(copy: string): Promise<boolean> {
  const { out, branch } = await copyStatus(copy, { offline: false })
  // Another branch than main that the vault lacks was never pushed: that says nothing of the project.
  const ownBranchOnly = /remote branch does not exist/i.test(out) && branch !== 'main'
  return remoteGoneWords(out) && !ownBranchOnly
}
