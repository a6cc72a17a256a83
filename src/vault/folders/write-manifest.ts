import { join } from 'node:path'
import { replaceFile } from '../../base/replace-file.ts'
import { viewVerdict } from '../history/view-rules-file.ts'
import { MANIFEST_FILE } from '../projects/manifest.ts'
import type { ProjectRecord } from '../projects/project-record.ts'

/** Writes the project's name into its folder, where the copy takes that file in: else it would be in the way later. */
export function writeManifest({ path, name, copyLabel }: Pick<ProjectRecord, 'path' | 'name' | 'copyLabel'>): void {
  if (!viewVerdict(path, MANIFEST_FILE).inView) return
  // The file travels with the project: the label tells copies apart on this machine only.
  const label = copyLabel === undefined ? '' : ` (${copyLabel})`
  const shared = name.endsWith(label) ? name.slice(0, name.length - label.length) : name
  try {
    // In place of a link of that name, which may have come with the folder and lead to a file of this person's.
    replaceFile(join(path, MANIFEST_FILE), JSON.stringify({ name: shared }, null, 2))
  } catch {}
}
