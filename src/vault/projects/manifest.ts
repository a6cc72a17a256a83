import { join } from 'node:path'
import { readRegularFile } from '../../base/files-and-folders.ts'
import { fieldsOf } from '../../base/json-of.ts'
import { plainLine } from '../../base/plain-text.ts'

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

function readManifest(root: string): Record<string, unknown> | undefined {
  try {
    const read: unknown = JSON.parse(readRegularFile(join(root, MANIFEST_FILE)).toString('utf8'))
    return read !== null && typeof read === 'object' ? (read as Record<string, unknown>) : undefined
  } catch {
    return undefined
  }
}
