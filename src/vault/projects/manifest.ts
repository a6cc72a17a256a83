import { join } from 'node:path'
import { readRegularFile } from '../../base/files-and-folders.ts'
import { fieldsOf } from '../../base/json-of.ts'
import { plainLine } from '../../base/plain-text.ts'
import type { ProjectRecord } from './project-record.ts'

/** The file in a project's folder that says its name, by which a clone names itself. */
export const MANIFEST_FILE = '.velloran.json'

/** The name a project's folder says it has. */
export function manifestName(root: string): string | undefined {
  return nameIn(readManifest(root))
}

/** The same of a manifest's text, as a save holds it. */
export function manifestNameIn(text: string): string | undefined {
  return nameIn(fieldsOf(text))
}

/** The folder may be a stranger's. */
function nameIn(manifest: Record<string, unknown> | undefined): string | undefined {
  return plainLine(manifest?.name) || undefined
}

/** Whether a folder's manifest is missing, unreadable or of a shape that earlier builds wrote. */
export function needsManifest(root: string): boolean {
  const manifest = readManifest(root)
  return !manifest || 'attached' in manifest || 'files' in manifest
}

/** The text of a manifest that says nothing but the project's name, as we write it. */
export function onlyNames(root: string): string | undefined {
  const manifest = readManifest(root)
  const isOurs = manifest !== undefined && Object.keys(manifest).join() === 'name'
  return isOurs ? JSON.stringify(manifest, null, 2) : undefined
}

export type Named = Pick<ProjectRecord, 'name' | 'copyLabel' | 'lastCloudName'>

/** What the file is to say of a project: it travels with that to everybody. */
export function manifestText(record: Named): string {
  return JSON.stringify({ name: sharedName(record) ?? record.lastCloudName ?? record.name }, null, 2)
}

/** What all copies of a project are called: a further one here has its label behind that, or a name of its own. */
export function sharedName({ name, copyLabel }: Omit<Named, 'lastCloudName'>): string | undefined {
  if (copyLabel === undefined) return name
  const label = ` (${copyLabel})`
  return name.endsWith(label) ? name.slice(0, name.length - label.length) : undefined
}

function readManifest(root: string): Record<string, unknown> | undefined {
  try {
    const read: unknown = JSON.parse(readRegularFile(join(root, MANIFEST_FILE)).toString('utf8'))
    return read !== null && typeof read === 'object' ? (read as Record<string, unknown>) : undefined
  } catch {
    return undefined
  }
}
