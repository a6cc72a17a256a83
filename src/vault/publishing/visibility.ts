import { refused } from '../../base/refused.ts'
import { resolveHostedAddress } from '../cloud/resolve-address.ts'
import { setVaultAccess } from '../cloud/share-links.ts'
import { forgetVaultJwt } from '../cloud/vault-tokens.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { projectOf, projectsNow } from '../projects/projects-file.ts'
import { publishedId } from '../projects/repo-id.ts'
import { holdingCopy } from '../turns/holding-copy.ts'
import { setHome } from './team-and-region.ts'

type VisibilitySet = { ok: true; publicLink: boolean; changed?: true } | { ok: false; error: string; code?: string }

const PUBLISH_MS = 15_000

/** Switches a project between private and public, on the cloud or for when it is published. */
export async function setVisibility(root: string, visibility: 'public' | 'private'): Promise<VisibilitySet> {
  const publicLink = visibility === 'public'
  const set = async () => {
    const repository = publishedId(root)
    return repository ? setOnCloud(repository, publicLink) : choose(root, publicLink)
  }
  if (publishedId(root)) return set()
  // A first push that is under way has read the choice already.
  const chosen = await holdingCopy(root, set, PUBLISH_MS)
  return chosen ?? refused('it is being saved or sent right now: say it again once that is done')
}

function choose(root: string, publicLink: boolean): VisibilitySet {
  const kept = setHome(root, { ...projectOf(projectsNow(), root)?.home, publicLink })
  return kept.ok ? { ok: true, publicLink, changed: true } : kept
}

async function setOnCloud(repository: string, publicLink: boolean): Promise<VisibilitySet> {
  const set = await setVaultAccess(repository, { publicLink })
  if (!set.ok) return set
  forgetVaultJwt(repository)
  return { ok: true, publicLink }
}

/** Whether anyone with its link may open a project; null when the share site does not say. */
export async function hostedAccess(root: string): Promise<{ publicLink: boolean } | null> {
  const repository = repoIdAt(root)
  const found = repository ? await resolveHostedAddress(repository) : undefined
  return found?.ok ? { publicLink: found.publicLink } : null
}
