import { resolve } from 'node:path'
import { setVaultAccess } from '../cloud/vault-access.ts'
import { forgetVaultJwt } from '../cloud/vault-tokens.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { isPublished, projectOf, projectsNow } from '../projects/projects-file.ts'
import { setHome } from './placement.ts'

export type VisibilitySet =
  { ok: true; publicLink: boolean; changed?: true } | { ok: false; error: string; code?: string }

/** Switches a project between private and public, on the cloud or for when it is published. */
export async function setVisibility(root: string, visibility: 'public' | 'private'): Promise<VisibilitySet> {
  const publicLink = visibility === 'public'
  const repository = isPublished(resolve(root)) ? repoIdAt(root) : null
  if (!repository) {
    const kept = setHome(root, { ...projectOf(projectsNow(), root)?.home, publicLink })
    return kept.ok ? { ok: true, publicLink, changed: true } : kept
  }
  const set = await setVaultAccess(repository, { publicLink })
  if (!set.ok) return set
  forgetVaultJwt(repository)
  return { ok: true, publicLink }
}
