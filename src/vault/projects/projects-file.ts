import type { ProjectRecord, ProjectsFile } from './project-record.ts'

export type { ProjectRecord, ProjectsFile } from './project-record.ts'

/** Whether a save of the projects file was written; a refused one left the file as it was. */
export type ProjectsSaved = { ok: true } | { ok: false; error: string }

/** The projects file as it is on disk, for a caller that may change and save it. */
export function loadProjects(): ProjectsFile {
  throw new Error('not built')
}

/** The projects file for readers, who must not change what they get. Parsed only after the file changed. */
export function projectsNow(): Readonly<ProjectsFile> {
  throw new Error('not built')
}

/** Writes the changes made to a loaded file, merged with what other processes wrote meanwhile. */
export function saveProjects(_file: ProjectsFile): ProjectsSaved {
  throw new Error('not built')
}

/** The record whose folder this is, both resolved. */
export function projectOf(_file: Readonly<ProjectsFile>, _path: string): ProjectRecord | undefined {
  throw new Error('not built')
}

/** Loads, changes the one record and saves; a file without the record, or with it unchanged, is left alone. */
export function changeProject(_path: string, _change: (record: ProjectRecord) => void): ProjectsSaved {
  throw new Error('not built')
}

/** Whether the project with exactly this path has a cloud copy. */
export function isPublished(_path: string): boolean {
  throw new Error('not built')
}

export function withProjectsFileLock(_step: () => void): void {
  throw new Error('not built')
}

export function resetForTests(): void {}
