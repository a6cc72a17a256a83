import type { ProjectRecord } from './project-record.ts'

/** The file in a project's folder that says its name, by which a clone names itself. */
export const MANIFEST_FILE = '.velloran.json'

export function writeManifest(_record: Pick<ProjectRecord, 'path' | 'name'>): void {
  throw new Error('not built')
}

/** The name a project's folder says it has. */
export function manifestName(_folder: string): string | undefined {
  throw new Error('not built')
}
