import { join } from 'node:path'
import { isId } from '../../base/ids.ts'
import { readJsonOr } from '../../base/json-file.ts'
import { DOT } from './vault-paths.ts'

/** The file in a copy's dot folder that lists the links this machine may not read. */
export const LOCKED_SIDECAR = 'velloran-locked'

/** Whether a sync or clone met a link to a project that this person may not read. */
export function tellsOfLockedLinks(output: string): boolean {
  return / is locked: no access to its project/.test(output)
}

export type LockedLink = { path: string; project: string }

/** The links of a copy that were locked at its last sync or clone. */
export function lockedLinksAt(root: string): LockedLink[] {
  const links = readJsonOr<unknown>(join(root, DOT, LOCKED_SIDECAR), null)
  return Array.isArray(links) ? links.filter(isLockedLink).map(({ path, project }) => ({ path, project })) : []
}

/** The projects of a copy's locked links, as offline runs are told of them; empty where there are none. */
export function lockedProjects(root: string): string {
  return [...new Set(lockedLinksAt(root).map(link => link.project))].join(',')
}

function isLockedLink(link: unknown): link is LockedLink {
  const { path, project } = (link ?? {}) as Partial<LockedLink>
  return typeof path === 'string' && isId(project)
}
