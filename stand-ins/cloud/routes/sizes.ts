/*
 * Weighs the newest save of a branch and, when the query has links, the projects reached through
 * its links. weighLinks walks those links outwards from the entered project, and openLink decides
 * for each whether the asker's token and account may open it. A link that stays closed is still
 * reported, as locked and without name or size.
 */
import { SLASHES_AROUND } from '../../../src/base/text-ends.ts'
import { NO_SAVE, type VaultLink, type VaultRepository } from '../../store/vault-side.ts'
import type { Cloud } from '../cloud-context.ts'
import { type Answer, type Ask, ok } from '../http/answer.ts'
import { byRepository, type Route } from '../http/routes.ts'
import { covers, type Entered } from '../project-rights.ts'
import { accessOf, projectById } from '../state/projects.ts'
import { branchNamed, noSave } from './saves.ts'

export const sizes: Route[] = [byRepository('GET', '/size', readSize)]

type Weighed = { project: string; name: string | null; bytes: number; locked: boolean; via: string | null }

/** What the newest save of a branch weighs, with every project linked into it. */
function readSize(cloud: Cloud, ask: Ask, entered: Entered): Answer {
  const branch = branchNamed(entered.saves, ask.query.get('branch'))
  // Only a branch asked for by name is refused when missing; otherwise the answer is 0 bytes with
  // NO_SAVE as signature.
  if (!branch && ask.query.has('branch')) return noSave()
  const latest = branch?.latest
  const links = latest === undefined || !ask.query.has('links') ? [] : weighLinks(cloud, entered, latest)
  return ok({
    indexed: cloud.switches.indexed,
    bytes: latest === undefined ? 0 : entered.saves.size(latest),
    signature: latest ?? NO_SAVE,
    links,
  })
}

function weighLinks(cloud: Cloud, entered: Entered, save: string): Weighed[] {
  // Starting with the entered project keeps links in a circle from counting it again or running
  // forever.
  const seen = new Set([entered.project.id])
  const found: Weighed[] = []
  const waiting = entered.saves.links(save).map(link => ({ link, via: null as string | null }))
  // Nearest links come first. If the save links B and C, and B links C too, C is listed once, with
  // via null.
  for (let next = waiting.shift(); next; next = waiting.shift()) {
    const { link, via } = next
    if (seen.has(link.project)) continue
    seen.add(link.project)
    const linked = openLink(cloud, entered, link)
    found.push({ project: link.project, name: linked?.name ?? null, bytes: linked?.bytes ?? 0, locked: !linked, via })
    for (const further of linked?.links ?? []) waiting.push({ link: further, via: link.project })
  }
  return found
}

/** What a link brings, when the asker's token opens the project behind it. */
function openLink(
  cloud: Cloud,
  { token, account }: Entered,
  link: VaultLink,
): { name: string; bytes: number; links: VaultLink[] } | undefined {
  const project = projectById(cloud.state, link.project)
  if (!project || project.deletedAt !== null || project.takenDown !== null || !covers(token, project.id))
    return undefined
  if (!accessOf(cloud.state, project, account).reads) return undefined
  const saves = cloud.vault.repository(project.id)
  // A pin wins over the branch's newest save, and an empty branch name is passed on as null.
  const save = saves && (link.pin || branchNamed(saves, link.branch || null)?.latest)
  if (!saves || !save) return { name: project.displayName, bytes: 0, links: [] }
  // The size covers only the linked folder, but the links are those of the whole save.
  return { name: project.displayName, bytes: sizeOfFolder(saves, save, link.source), links: saves.links(save) }
}

function sizeOfFolder(saves: VaultRepository, save: string, source: string): number {
  const path = source.replace(SLASHES_AROUND, '')
  if (path === '') return saves.size(save)
  // Adds up the entries one level down, each with its own size; a folder that is not found weighs
  // 0.
  const { folders = [], files = [] } = saves.folder(save, path) ?? {}
  return [...folders, ...files].reduce((sum, entry) => sum + entry.size, 0)
}
