import { join } from 'node:path'
import { readRegularFile } from '../../base/regular-file.ts'
import { replaceFile } from '../../base/replace-file.ts'
import type { ProjectRecord } from './project-record.ts'

/** The file in a project's folder that says its name, by which a clone names itself. */
export const MANIFEST_FILE = '.velloran.json'

export function writeManifest({ path, name, copyLabel }: Pick<ProjectRecord, 'path' | 'name' | 'copyLabel'>): void {
  // The file travels with the project: the label tells copies apart on this machine only.
  const label = copyLabel === undefined ? '' : ` (${copyLabel})`
  const shared = name.endsWith(label) ? name.slice(0, name.length - label.length) : name
  try {
    // In place of a link of that name, which may have come with the folder and lead to a file of this person's.
    replaceFile(join(path, MANIFEST_FILE), JSON.stringify({ name: shared }, null, 2))
  } catch {}
}

/** The name a project's folder says it has. */
export function manifestName(root: string): string | undefined {
  const name = readManifest(root)?.name
  return typeof name === 'string' && name.trim() !== '' ? name.trim() : undefined
}

/** Whether a folder's manifest is missing, unreadable or of a shape that earlier builds wrote. */
export function needsManifest(root: string): boolean {
  const manifest = readManifest(root)
  return !manifest || 'attached' in manifest || 'files' in manifest
}

function readManifest(root: string): Record<string, unknown> | undefined {
  try {
    const read: unknown = JSON.parse(readRegularFile(join(root, MANIFEST_FILE)).toString('utf8'))
    return read !== null && typeof read === 'object' ? (read as Record<string, unknown>) : undefined
  } catch {
    return undefined
  }
}
