import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { safeSegment } from '../../base/safe-segment.ts'
import { projectOf, projectsNow } from '../projects/projects-file.ts'

/** Folders that copies are on their way to: the engine has yet to make them. */
const awaited = new Set<string>()

/** The name of a folder that nothing has. One that a project is registered at counts as taken, also while it is missing. */
export function freeDestination(parent: string, name: string): string {
  const wanted = join(parent, safeSegment(name))
  const isTaken = (path: string) =>
    existsSync(path) || awaited.has(path) || projectOf(projectsNow(), path) !== undefined
  let free = wanted
  for (let at = Date.now(); isTaken(free); at++) free = `${wanted}-${at.toString(36)}`
  return free
}

/** Works with such a name for a copy that the engine is to make there; nobody else gets it meanwhile. */
export async function inNewFolder<Answer>(
  parent: string,
  name: string,
  work: (folder: string) => Promise<Answer>,
): Promise<Answer> {
  mkdirSync(parent, { recursive: true })
  const folder = freeDestination(parent, name)
  awaited.add(folder)
  try {
    return await work(folder)
  } finally {
    awaited.delete(folder)
  }
}
