import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { entriesOf } from '../../base/folder-entries.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { forgetVaultJwt } from '../cloud/vault-tokens.ts'
import { kelm } from '../engine/kelm.ts'
import { LOCKED_SIDECAR, type LockedLink, lockedLinksAt, tellsOfLockedLinks } from '../engine/locked-links.ts'
import { looksLikeOption } from '../engine/path-args.ts'
import { DOT, repoIdAt } from '../engine/vault-paths.ts'
import { linkedHere, type ProjectLink, projectLinks } from './links.ts'

/** After a sync or clone of a copy: notes its locked links and fills those that are no longer locked. */
export async function linksAfterTransfer(root: string, output: string): Promise<void> {
  try {
    const lockedBefore = lockedLinksAt(root)
    const saysLocked = tellsOfLockedLinks(output)
    if (lockedBefore.length === 0 && !saysLocked) return
    if (saysLocked) forgetTokenOf(root)
    const listed = await projectLinks(root)
    // Without any link the locked ones were taken away, unless the run has just told of one.
    if (!listed.ok || (listed.links.length === 0 && saysLocked)) return
    const locked: LockedLink[] = []
    for (const link of listed.links) {
      const unfilled =
        lockedBefore.some(before => before.path === link.path) ||
        (saysLocked && entriesOf(join(root, link.path)).length === 0)
      const open = !link.locked && (!unfilled || (await fillLink(root, link)))
      if (!open) locked.push({ path: link.path, project: link.project })
    }
    writeLocked(root, locked)
  } catch (error) {
    console.warn(`[links] the locked links of ${root} could not be checked: ${(error as Error).message}`)
  }
}

/** After a push of a copy with links: its token covered their projects too, so the next run gets its own. */
export async function afterLinkedPush(root: string): Promise<void> {
  if ((await linkedHere(root)).length > 0) forgetTokenOf(root)
}

async function fillLink(root: string, link: ProjectLink): Promise<boolean> {
  if (looksLikeOption(link.path)) return false
  return (await kelm(root, ['reset', link.path])).ok
}

function writeLocked(root: string, locked: LockedLink[]): void {
  const file = join(root, DOT, LOCKED_SIDECAR)
  if (locked.length > 0) replaceFile(file, JSON.stringify(locked))
  else if (existsSync(file)) rmSync(file, { force: true })
}

function forgetTokenOf(root: string): void {
  const id = repoIdAt(root)
  if (id) forgetVaultJwt(id)
}
