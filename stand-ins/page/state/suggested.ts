/*
 * Gathers up to four folders to offer, from two disk listings and the suggestions already in the
 * projects state, latest change first. It reads that state once and does not follow it.
 */
import { velloran } from '../bridge.ts'
import { projects } from './projects.ts'

type Suggested = { path: string; name: string; changed?: number }

const MOST = 4
const LOOKED_AT = 500

/** Folders that somebody works in: those Velloran suggests, and the latest in their documents and on their desktop. */
export async function suggestedFolders(): Promise<Suggested[]> {
  const { documents, desktop } = await velloran.userFolders()
  const found = await Promise.all(
    [documents, desktop].map(folder => (folder ? velloran.browseDir(folder, LOOKED_AT, { unasked: true }) : undefined)),
  )
  const own = found
    .flatMap(page => page?.entries ?? [])
    .filter(({ isDir, name }) => isDir && !name.startsWith('.'))
    .map(({ path, name, mtime }): Suggested => ({ path, name, ...(mtime !== undefined && { changed: mtime }) }))
  const told = (projects.peek()?.suggestions ?? []).map(
    ({ path, name, lastActiveTs }): Suggested => ({ path, name, ...(lastActiveTs && { changed: lastActiveTs }) }),
  )
  // For a path in both lists the suggestion replaces the listed folder, time included. One without
  // a time counts as 0 and sorts last.
  return [...new Map([...own, ...told].map(one => [one.path, one])).values()]
    .sort((a, b) => (b.changed ?? 0) - (a.changed ?? 0))
    .slice(0, MOST)
}
