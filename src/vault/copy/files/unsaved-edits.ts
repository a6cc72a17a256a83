import { existsSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fileSha256, sameBytes } from '../../../base/file-sha256.ts'
import { foldersAbove, lstatAt, statAt } from '../../../base/files-and-folders.ts'
import { readPosition } from '../../history/position.ts'
import { projectStatusQuiet, unsavedPlaces } from '../../history/project-status.ts'
import { neverSharedByName } from '../../never-share/is-never-shared.ts'
import { DOT_IGNORE, ignoreText } from '../../never-share/never-share-list.ts'
import { onlyAddsRules } from '../../rules/never-share-rules.ts'
import { fileAt, keptTo, textAtRevision } from './file-at.ts'
import { fileStamp } from './put-in-place.ts'
import { withScratch } from './scratch.ts'

/**
 * Whether a file is as a save has it, by default the copy's current one, so that replacing it loses nothing. A file that
 * cannot be compared counts as unsaved, and so does a file missing here that the save holds.
 */
export async function savedHere(root: string, path: string, save?: string): Promise<boolean> {
  return withScratch(root, 'saved', async scratch => {
    const saved = await (save ? fileAt(root, path, save, scratch) : keptTo(root, path, scratch))
    if (saved === 'written') return sameBytes(join(root, path), scratch)
    return saved === 'absent' && !existsSync(join(root, path))
  })
}

/** How a refusal begins where text would be lost that no save has. */
export const SAVE_FIRST = 'save first: '

/**
 * Looks which files hold text that would be lost with them: not the copy's current save's, and not what `written`, a
 * list of digests, says we put there. The answer stays good later on, since a file written to meanwhile counts as unsaved.
 */
export async function unsavedFiles(
  root: string,
  paths: readonly string[],
  written: Readonly<Record<string, string | null>> = {},
): Promise<(path: string) => boolean> {
  const saved = new Map<string, string>()
  for (const path of paths) {
    const file = join(root, path)
    if (!existsSync(file)) continue
    const stamp = fileStamp(file)
    const ours = typeof written[path] === 'string' && fileSha256(file) === written[path]
    if (ours || (await savedHere(root, path))) saved.set(path, stamp)
  }
  return path => existsSync(join(root, path)) && saved.get(path) !== fileStamp(join(root, path))
}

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
  const changed = new Set(unsavedPlaces(status.files).filter(path => lstatAt(join(root, path))))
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

/** The saved files that a person deleted or moved away since the copy's save. */
export async function deletedHere(root: string): Promise<string[]> {
  const status = await projectStatusQuiet(root)
  return status.ok ? status.files.flatMap(({ change, rel, from }) => (change === 'D' ? rel : (from ?? []))) : []
}

/** Why a file can't come back: another one lies where a folder above it was, and the engine would write over that. */
export function takenPlaceWords(root: string, path: string): string | undefined {
  // By way of a link, another file would be written.
  const link = [...foldersAbove(path), path].find(at => lstatAt(join(root, at))?.isSymbolicLink())
  const taken = link ?? foldersAbove(path).find(folder => statAt(join(root, folder))?.isDirectory() === false)
  return taken && `${taken} is a ${link ? 'link' : 'file'} now: move it away, then restore ${path}`
}
