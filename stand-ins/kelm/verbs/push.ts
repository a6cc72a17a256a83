/*
 * Sends the copy's current branch to its vault, opening the copy first and the vault connection
 * inside it.
 */
import { positionOf } from '../position.ts'
import type { Run } from '../run.ts'
import { pushBranch } from '../vault/push-branch.ts'
import { withVault } from '../vault/vault.ts'
import { inCopy } from '../with-copy.ts'

export async function push(run: Run): Promise<void> {
  await inCopy(run, copy => withVault(run, copy, vault => pushBranch(run, copy, vault, positionOf(copy).branch)))
}
