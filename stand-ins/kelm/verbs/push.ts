import { positionOf } from '../position.ts'
import { pushBranch } from '../push-branch.ts'
import type { Run } from '../run.ts'
import { withVault } from '../vault.ts'
import { inCopy } from '../with-copy.ts'

export async function push(run: Run): Promise<void> {
  await inCopy(run, copy => withVault(run, copy, vault => pushBranch(run, copy, vault, positionOf(copy).branch)))
}
