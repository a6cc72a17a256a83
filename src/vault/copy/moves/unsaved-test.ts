import { statSync } from 'node:fs'
import { join } from 'node:path'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { neverSharedByName } from '../../never-share/never-shared-test.ts'
import { fileStamp } from '../record/saved-here.ts'
import { unsavedFiles } from '../record/unsaved-files.ts'

/** Whether a path holds something that would be lost with it. */
export type UnsavedTest = (path: string) => boolean

/**
 * Looks which of the paths differ from the copy's current save. The answer stays good later on: a file written to
 * meanwhile counts as unsaved. A text says why it could not be looked at.
 */
export async function unsavedTest(root: string, paths: readonly string[]): Promise<UnsavedTest | string> {
  const stampOf = (path: string) => {
    const file = join(root, path)
    return statSync(file, { throwIfNoEntry: false })?.isDirectory() ? 'none' : fileStamp(file)
  }
  const stamps = new Map(paths.map(path => [path, stampOf(path)]))
  const status = await projectStatusQuiet(root)
  if (!status.ok) return status.error || 'could not read what changed'
  const changed = new Set(status.files.flatMap(({ rel, from }) => (from ? [rel, from] : [rel])))
  // A never-shared file is in no list of changes, and may have come from a save all the same.
  const isNeverShared = neverSharedByName(root)
  const isUnlisted = (path: string) => status.partial === true || isNeverShared(path, false)
  const unsaved = await unsavedFiles(root, paths.filter(isUnlisted))
  return path => changed.has(path) || (isUnlisted(path) ? unsaved(path) : stamps.get(path) !== stampOf(path))
}
