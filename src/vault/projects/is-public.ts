import { resolveHostedAddress } from '../cloud/resolve-address.ts'
import { repoIdAt } from '../engine/vault-paths.ts'

/** Whether anyone with its link may open a project; null when the share site does not say. */
export async function hostedAccess(root: string): Promise<{ publicLink: boolean } | null> {
  const repository = repoIdAt(root)
  const found = repository ? await resolveHostedAddress(repository) : undefined
  return found?.ok ? { publicLink: found.publicLink } : null
}
