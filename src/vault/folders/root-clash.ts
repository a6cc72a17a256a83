import type { ProjectsFile } from '../projects/project-record.ts'

/** Why a folder cannot become a project: it is one, lies in one, or holds one. */
export function rootClash(_file: Readonly<ProjectsFile>, _folder: string): string | undefined {
  throw new Error('not built')
}

export function rootReachable(_folder: string): boolean {
  throw new Error('not built')
}

/** Whether a folder holds anything that is not the system's own. */
export function hasOwnFiles(_folder: string): boolean {
  throw new Error('not built')
}
