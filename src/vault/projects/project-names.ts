import type { ProjectsFile } from './project-record.ts'

/** The folder where projects live that the system makes. */
export function managedRoot(): string {
  throw new Error('not built')
}

/** A folder for a new project of this name that does not exist yet. */
export function uniqueHome(_name: string): string {
  throw new Error('not built')
}

/** The folder a new project gets when the person names none. */
export function defaultHome(_name: string): string {
  throw new Error('not built')
}

export function receiveParentFor(): string {
  return managedRoot()
}

/** The name, or the first free one made of it, for a file put into a folder. */
export function freeName(_folder: string, _name: string): string {
  throw new Error('not built')
}

/** The name, or the first made of it that no project has. */
export function uniqueNameIn(_file: Readonly<ProjectsFile>, _name: string): string {
  throw new Error('not built')
}

/** A folder name for a received project, from its cloud address. */
export function folderNameFor(_address: string): string {
  throw new Error('not built')
}
