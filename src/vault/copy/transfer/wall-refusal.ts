import { within } from '../../../base/within.ts'
import { accountSummary } from '../../cloud/account-summary.ts'
import { repoIdAt } from '../../engine/repo-id-at.ts'
import { engineSaid } from '../../engine/said.ts'
import { scrubKelm } from '../../engine/scrub.ts'

/** The push has failed already, and the copy is held until its answer. */
const PATIENCE_MS = 8000
const OTHER_FREE_ACCOUNT = /we detected another free account pushing from this computer.*?https?:\/\/\S+/i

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

/** The refusal behind a failed push's output: another free account on this computer, or the account's allowance. */
export async function pushFailedAtWall(out: string, root: string): Promise<string | null> {
  const other = OTHER_FREE_ACCOUNT.exec(scrubKelm(out))?.[0]
  if (other) return other
  return engineSaid(out, 'may be about the account') ? wallRefusal(root) : null
}
