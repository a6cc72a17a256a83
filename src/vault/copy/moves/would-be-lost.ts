import { existsSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fileSha256 } from '../../../base/file-sha256.ts'
import { lstatAt } from '../../../base/stat-at.ts'
import { readPosition } from '../../history/position.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { neverSharedByName } from '../../never-share/is-never-shared.ts'
import { DOT_IGNORE, ignoreText } from '../../never-share/never-share-list.ts'
import { textAtRevision } from '../files/file-at.ts'
import { fileStamp } from '../files/saved-here.ts'
import { unsavedFiles } from '../files/unsaved-files.ts'
import { onlyAddsRules } from './past-added-rules.ts'

/** Whether a path holds something that would be lost with it. */
export type UnsavedTest = (path: string) => boolean

/**
 * Looks which of the paths differ from the copy's current save. The answer stays good later on: a file written to
 * meanwhile counts as unsaved. A text says why it could not be looked at.
 */
export async function unsavedTest(root: string, paths: readonly string[]): Promise<UnsavedTest | string> {
  const stampOf = (path: string) => {
    const file = join(root, path)
    return existsSync(file) && statSync(file, { throwIfNoEntry: false })?.isDirectory() ? 'none' : fileStamp(file)
  }
  const stamps = new Map(paths.map(path => [path, stampOf(path)]))
  const status = await projectStatusQuiet(root)
  if (!status.ok) return status.error || 'could not read what changed'
  const listed = status.files.flatMap(({ rel, from }) => (from ? [rel, from] : [rel]))
  const changed = new Set(listed.filter(path => lstatAt(join(root, path))))
  // Never-shared files and never-share lists are in no list of changes, and may hold what no save has all the same.
  const isNeverShared = neverSharedByName(root)
  const isUnlisted = (path: string) =>
    status.partial === true || basename(path) === DOT_IGNORE || isNeverShared(path, false)
  const unsaved = await unsavedFiles(root, paths.filter(isUnlisted), await rulesKept(root, paths))
  return path => changed.has(path) || (isUnlisted(path) ? unsaved(path) : stamps.get(path) !== stampOf(path))
}

/** Rules that were only added to the never-share list outlive the move: that list counts as written by us. */
async function rulesKept(root: string, paths: readonly string[]): Promise<Record<string, string>> {
  const save = paths.includes(DOT_IGNORE) && (await readPosition(root))?.revision
  const saved = save ? ((await textAtRevision(root, DOT_IGNORE, save)) ?? '') : ''
  const digest = save && onlyAddsRules(saved, ignoreText(root) ?? '') && fileSha256(join(root, DOT_IGNORE))
  return digest ? { [DOT_IGNORE]: digest } : {}
}
