import { existsSync, rmSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { entriesOf } from '../../base/files-and-folders.ts'
import { isId } from '../../base/ids.ts'
import { jsonOf, textOf } from '../../base/json-of.ts'
import type { Refused } from '../../base/refused.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { firstFew, lastLine, SLASHES_AROUND } from '../../base/texts.ts'
import { resolveHostedAddress } from '../cloud/resolve-address.ts'
import { forgetVaultJwt } from '../cloud/vault-tokens.ts'
import { addLink } from '../engine/add-link.ts'
import { linksMemo, readOnceShortly } from '../engine/copy-memos.ts'
import { kelm, kelmRunOnce } from '../engine/kelm.ts'
import { LOCKED_SIDECAR, type LockedLink, lockedLinksAt, tellsOfLockedLinks } from '../engine/locked-links.ts'
import { looksLikeOption } from '../engine/path-args.ts'
import { DOT, hasDot, repoIdAt } from '../engine/vault-paths.ts'
import { isWithin } from '../rules/path-in-project.ts'
import { tellNext } from '../turns/left-behind.ts'
import { isPublished } from './projects-file.ts'

/** The bit of a link's flags that says it is locked. */
const LINK_LOCKED_FLAG = 0x80000000

/** A folder of a project that the engine fills from another project. */
export type ProjectLink = {
  path: string
  /** The linked project's repository id. */
  project: string
  /** The folder of the linked project that fills it; "/" for all of it. */
  source: string
  branch: string
  tracking: boolean
  /** The save it is pinned to, or "". */
  pin: string
  /** The person has no access to the linked project, so the folder is empty. */
  locked: boolean
}

type LinksListed = { ok: true; links: ProjectLink[] } | { ok: false; error: string }

/** The project's links. A link that shows locked is looked at once more, with a token minted since access was given. */
export async function projectLinks(root: string): Promise<LinksListed> {
  const listed = await linksListed(root)
  const id = repoIdAt(root)
  if (!id || !listed.ok || !listed.links.some(link => link.locked)) return listed
  forgetVaultJwt(id)
  return linksListed(root)
}

export async function linksListed(root: string): Promise<LinksListed> {
  const { ok, out } = await kelm(root, ['--json', 'link', 'list'])
  if (!ok) return { ok: false, error: lastLine(out) || 'the links could not be listed' }
  return { ok: true, links: linkEvents(out).map(linkOf) }
}

/** The folders that other projects fill, as far as the copy knows. */
export async function filledFolders(root: string): Promise<string[]> {
  return (await linksAsKnown(root)).map(link => linkOf(link).path)
}

async function linksAsKnown(folder: string): Promise<Record<string, unknown>[]> {
  const root = resolve(folder)
  const list = () => kelmRunOnce(root, ['--json', 'link', 'list'], { offline: true })
  const { ok, out } = await readOnceShortly(linksMemo, root, list, listed => listed.ok)
  return ok ? linkEvents(out) : []
}

/** Whether a path lies in one of them. */
export async function filledTest(root: string): Promise<(path: string) => boolean> {
  const folders = await filledFolders(root)
  return path => folders.some(folder => isWithin(path, folder))
}

/** Why such files are not brought back, or tagged, here. */
export function filledWords(paths: string[]): string {
  return `another project fills the folder of ${firstFew(paths)}: do it there`
}

/** The ids of the projects linked into a copy, which a push must cover with its token. */
export async function linkedHere(root: string): Promise<string[]> {
  if (!hasDot(root)) return []
  const ids = (await linksAsKnown(root)).map(link => textOf(link.link).toLowerCase())
  return [...new Set(ids)].filter(isId)
}

/** Fills a folder from another project: an id or a share address, or one of its folders, or a pinned save. */
export async function addProjectLink(
  root: string,
  folder: string,
  target: string,
  source = '/',
  pin?: string,
): Promise<{ ok: true; project: string } | Refused> {
  const at = linkFolder(folder)
  if (at === '') return { ok: false, error: 'at which folder? a path inside the project' }
  const from = source || '/'
  const option = [at, from, pin ?? ''].find(looksLikeOption)
  if (option) return optionRefused(option)
  const project = await projectIdOf(target)
  if (typeof project !== 'string') return project
  // The cloud gives no token for a project that it doesn't have yet.
  const token = isPublished(root) ? { alsoRepos: [project] } : { repoHint: project }
  const added = await addLink(root, { path: at, project, source: from, pin }, token)
  if (added.ok) return { ok: true, project }
  if (added.why === 'no access')
    return { ok: false, error: 'you cannot open that project, so it cannot be linked here' }
  const error = added.said || 'the link could not be added'
  return added.why === 'files in the way' ? { ok: false, code: 'files_in_the_way', error } : { ok: false, error }
}

export async function removeProjectLink(root: string, folder: string): Promise<{ ok: true } | Refused> {
  const at = linkFolder(folder)
  if (at === '') return { ok: false, error: 'which link? its folder inside the project' }
  if (looksLikeOption(at)) return optionRefused(at)
  const listed = await projectLinks(root)
  if (listed.ok && listed.links.some(link => link.path === at && link.locked))
    return {
      ok: false,
      error: `${at} is a locked link: you have no access to its project, so it is not yours to remove`,
    }
  const { ok, out } = await kelm(root, ['link', 'remove', at])
  return ok ? { ok: true } : { ok: false, error: lastLine(out) || 'the link could not be removed' }
}

/** A link's folder as the engine names it. */
export function linkFolder(folder: string): string {
  return folder.trim().replaceAll('\\', '/').replace(SLASHES_AROUND, '')
}

/** The link records in the engine's JSON output, wherever they stand in it, with their names in one spelling. */
export function linkEvents(output: string): Record<string, unknown>[] {
  return output
    .split('\n')
    .map(line => line.trim())
    .filter(line => line.startsWith('{') || line.startsWith('['))
    .flatMap(line => linksIn(jsonOf(line)))
}

function linksIn(value: unknown): Record<string, unknown>[] {
  if (Array.isArray(value)) return value.flatMap(linksIn)
  if (value === null || typeof value !== 'object') return []
  const record = value as Record<string, unknown>
  if (typeof record.link_path === 'string') return [record]
  if (typeof record.linkPath === 'string')
    return [Object.fromEntries(Object.entries(record).map(([name, member]) => [snakeCase(name), member]))]
  return Object.values(record).flatMap(linksIn)
}

function snakeCase(name: string): string {
  return name.replace(/[A-Z]/g, capital => `_${capital.toLowerCase()}`)
}

function linkOf(link: Record<string, unknown>): ProjectLink {
  return {
    path: textOf(link.link_path).replaceAll('\\', '/'),
    project: textOf(link.link),
    source: textOf(link.source_path),
    branch: textOf(link.branch),
    tracking: link.tracking === 1,
    pin: textOf(link.revision),
    locked: ((Number(link.flags) || 0) & LINK_LOCKED_FLAG) !== 0,
  }
}

async function projectIdOf(target: string): Promise<string | Refused> {
  const address = target.trim().toLowerCase()
  if (isId(address)) return address
  const found = await resolveHostedAddress(address)
  if (found.ok && found.repository) return found.repository
  return { ok: false, error: (!found.ok && found.error) || 'that project could not be found' }
}

export function optionRefused(text: string): Refused {
  return { ok: false, error: `${text} begins with a dash, so it cannot be part of a link` }
}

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
    // Its files have left the disk of somebody who is on this project alone.
    const closed = locked.map(({ path }) => path).filter(path => !lockedBefore.some(before => before.path === path))
    if (closed.length > 0) tellNext(root, closedWords(closed))
  } catch (error) {
    console.warn(`[links] the locked links of ${root} could not be checked: ${(error as Error).message}`)
  }
}

function closedWords(folders: string[]): string {
  const [are, them] = folders.length > 1 ? ['are projects', 'them'] : ['is a project', 'it']
  return `${firstFew(folders)} ${are} apart from this one now, and not open to you: ask whoever shared this one with you to share ${them}, too. What lay there before is in earlier saves`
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
