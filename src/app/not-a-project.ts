import { pathKey } from '../install/path-key.ts'
import { projectsNow } from '../vault/projects/projects-file.ts'

/** Why the page may not ask about a folder: it is no project of this machine. Folders that it left out are passed over. */
export function notAProject(...folders: (string | undefined)[]): string | null {
  const projects = new Set(projectRoots().map(folder => pathKey(folder)))
  const isStrange = (folder: string | undefined) => folder !== undefined && !(folder && projects.has(pathKey(folder)))
  return folders.some(isStrange) ? "that folder is not one of this machine's projects" : null
}

export function projectRoots(): string[] {
  return projectsNow()
    .projects.map(({ path }) => path)
    .filter(path => typeof path === 'string')
}
