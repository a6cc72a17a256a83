import { KEPT_OFF_WORDS, REMOTE_GONE_WORDS } from '../cloud/gone-or-signed-out-words.ts'
import { type HostedAddress, resolveHostedAddress } from '../cloud/resolve-address.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'

/** Why the vault has a project no more for this person: the site tells a deleted one from one that is closed to them. */
export async function whyGone(root: string, known?: HostedAddress): Promise<string> {
  const found = known ?? (await resolveHostedAddress(repoIdAt(root) ?? ''))
  return found.ok || found.code === 'unknown' ? KEPT_OFF_WORDS : REMOTE_GONE_WORDS
}
