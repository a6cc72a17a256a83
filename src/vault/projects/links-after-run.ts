import { existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../base/replace-file.ts'
import { forgetVaultJwt } from '../cloud/vault-tokens.ts'
import { kelm } from '../engine/kelm.ts'
import { LOCKED_SIDECAR, type LockedLink, lockedLinksAt } from '../engine/locked-links.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { engineSaid } from '../engine/said.ts'
import { DOT } from '../engine/vault-paths.ts'
import { linkedHere, looksLikeOption, type ProjectLink, projectLinks } from './links.ts'

/** After a sync or clone of a copy: notes its locked links and fills those that are no longer locked. */
export async function linksAfterTransfer(copy: string, output: string): Promise<void> {
  try {
    const lockedBefore = lockedLinksAt(copy)
    const saysLocked = engineSaid(output, 'links are locked')
    if (lockedBefore.length === 0 && !saysLocked) return
    if (saysLocked) forgetTokenOf(copy)
    const listed = await projectLinks(copy)
    // Without any link the locked ones were taken away, unless the run has just told of one.
    if (!listed.ok || (listed.links.length === 0 && saysLocked)) return
    const locked: LockedLink[] = []
    for (const link of listed.links) {
      const unfilled =
        lockedBefore.some(before => before.path === link.path) || (saysLocked && isUnfilled(join(copy, link.path)))
      const open = !link.locked && (!unfilled || (await fillLink(copy, link)))
      if (!open) locked.push({ path: link.path, project: link.project })
    }
    writeLocked(copy, locked)
  } catch (error) {
    console.warn(`[links] the locked links of ${copy} could not be checked: ${(error as Error).message}`)
  }
}

/** After a push of a copy with links: its token covered their projects too, so the next run gets its own. */
export async function afterLinkedPush(copy: string): Promise<void> {
  if ((await linkedHere(copy)).length > 0) forgetTokenOf(copy)
}

async function fillLink(copy: string, link: ProjectLink): Promise<boolean> {
  if (looksLikeOption(link.path)) return false
  return (await kelm(copy, ['reset', link.path], { timeoutMs: 600_000 })).ok
}

function writeLocked(copy: string, locked: LockedLink[]): void {
  const file = join(copy, DOT, LOCKED_SIDECAR)
  if (locked.length > 0) replaceFile(file, JSON.stringify(locked))
  else if (existsSync(file)) rmSync(file, { force: true })
}

function forgetTokenOf(copy: string): void {
  const id = repoIdAt(copy)
  if (id) forgetVaultJwt(id)
}

function isUnfilled(folder: string): boolean {
  try {
    return readdirSync(folder).length === 0
  } catch {
    return true
  }
}
