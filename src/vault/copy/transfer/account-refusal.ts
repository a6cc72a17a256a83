import { within } from '../../../base/within.ts'
import { accountSummary } from '../../cloud/account-summary.ts'
import type { PushRun } from '../../engine/output/push-output.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'

/** The push has failed already, and the copy is held until its answer. */
const PATIENCE_MS = 8000

/** The account's own sentence when it may not push now, or null. Never throws. */
export async function wallRefusal(root: string): Promise<string | null> {
  try {
    const account = await within(accountSummary(0, repoIdAt(root) ?? undefined), PATIENCE_MS)
    if (!account?.ok || !account.signedIn || account.push?.allow !== false) return null
    return account.push.reason ?? 'refused by the hosting wall'
  } catch {
    return null
  }
}

/** The refusal behind a failed push: another free account on this computer, or the account's allowance. */
export async function pushFailedAtWall(root: string, push: PushRun): Promise<string | null> {
  return push.otherAccount ?? (push.mayBeAccount ? wallRefusal(root) : null)
}
