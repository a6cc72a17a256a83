import { remoteGoneWords } from '../cloud/gone-words.ts'
import { kelm } from '../engine/kelm.ts'

/** Whether the engine says that the project is gone from the vault. */
export async function remoteBranchGone(copy: string): Promise<boolean> {
  const { out } = await kelm(copy, ['status'], { timeoutMs: 30_000 })
  // Another branch than main that the vault lacks was never pushed: that says nothing of the project.
  const ownBranchOnly = /remote branch does not exist/i.test(out) && !/\bon branch main\b/i.test(out)
  return remoteGoneWords(out) && !ownBranchOnly
}
