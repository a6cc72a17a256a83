import { positionOf } from '../position.ts'
import { pushBranch } from '../push-branch.ts'
import { inCopy, type Run } from '../run.ts'
import { withVault } from '../vault.ts'

export async function push(run: Run): Promise<void> {
  await inCopy(run, copy => withVault(run, copy, vault => pushBranch(run, copy, vault, positionOf(copy).branch)))
}
