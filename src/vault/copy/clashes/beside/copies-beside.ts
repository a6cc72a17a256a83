import { existsSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { fileSha256 } from '../../../../base/file-sha256.ts'
import { dropEmptyFolders } from '../../../../base/files-and-folders.ts'
import { insideCopy } from '../../../../base/stored-path.ts'
import { commonAncestor } from '../../../history/saves-apart.ts'
import { fileAt } from '../../files/file-at.ts'
import { copyInto, fileStamp, replaceUnedited } from '../../files/put-in-place.ts'
import { dropTmp, tmpIn } from '../../files/scratch.ts'
import { savedHere } from '../../files/unsaved-edits.ts'
import { besidePath } from './free-names.ts'
import { keepOrLeave } from './kept-copies.ts'
import type { ClashEntry, OtherVersion } from './superposition-record.ts'
import { readSwaps, type SwapsRecord, writeSwaps } from './swaps-record.ts'

/**
 * A copy beside a file, with the digest by which an edit of it is noticed later. Text that no save holds yet has an
 * empty one: such a copy counts as edited, since it may soon be the only place where that text lies.
 */
type Copy = { path: string; digest: string }

type Source = { file: string; digest: string }

/** Lays a copy of one version next to its file, to compare them side by side. */
export async function layBeside(root: string, path: string, version: OtherVersion | undefined): Promise<string> {
  if (!version?.at) throw new Error(`no other version of ${path} to bring in beside it`)
  return layCopy(root, path, version.by, await sourceIn(root, version.at), new Set()).path
}

/** Lays a copy of every other version next to a file, and of the text they all came from. */
export async function layAllBeside(
  root: string,
  path: string,
  entry: ClashEntry,
): Promise<{ besides: string[]; original: string | null }> {
  const sources: { by: string; from: Source }[] = []
  for (const { at, by } of entry.versions) if (at) sources.push({ by, from: await sourceIn(root, at) })
  const original = await originalOf(root, path, entry)
  const taken = new Set<string>()
  const laid: Copy[] = []
  try {
    for (const { by, from } of sources) laid.push(layCopy(root, path, by, from, taken))
    const first =
      original && layCopy(root, path, 'original', { file: original, digest: fileSha256(original) ?? '' }, taken)
    if (first) laid.push(first)
    if (laid.length === 0) throw new Error(`no other version of ${path} to bring in beside it`)
    return { besides: laid.map(copy => copy.path), original: first ? first.path : null }
  } catch (error) {
    for (const copy of laid) rmSync(insideCopy(root, copy.path, 'a copy beside it'), { force: true })
    throw error
  } finally {
    if (original) dropTmp(original)
  }
}

/** The file as it was before the two sides parted, in a scratch file; null when there is none or it can't be read. */
async function originalOf(root: string, path: string, { kept, versions }: ClashEntry): Promise<string | null> {
  const first = versions[0]
  const save =
    versions.find(version => version.base)?.base ?? (first ? await commonAncestor(root, kept.save, first.save) : null)
  if (!save) return null
  const scratch = tmpIn(root, 'original')
  if ((await fileAt(root, path, save, scratch)) === 'written') return scratch
  dropTmp(scratch)
  return null
}

/** Where a set-aside version lies. Throws when it doesn't. */
export function asideFile(root: string, place: string): string {
  const file = insideCopy(root, place, "a set-aside version's place")
  if (!existsSync(file)) throw new Error(`the set-aside version ${place} is missing here: sync, then try again`)
  return file
}

async function sourceIn(root: string, place: string): Promise<Source> {
  const file = asideFile(root, place)
  const digest = fileSha256(file) ?? ''
  return { file, digest: (await savedHere(root, place)) ? digest : '' }
}

function layCopy(root: string, path: string, word: string, from: Source, taken: Set<string>): Copy {
  const copy = besidePath(root, path, word, readSwaps(root).paths[path]?.besideHash ?? {}, taken)
  taken.add(copy.toLowerCase())
  const place = insideCopy(root, copy, 'a copy beside it')
  // First on record: a save would send what lies there unknown.
  noteCopy(root, path, { path: copy, digest: from.digest })
  copyInto(root, from.file, place)
  return { path: copy, digest: from.digest }
}

function noteCopy(root: string, path: string, copy: Copy): void {
  const swaps = readSwaps(root)
  const swap = swaps.paths[path] ?? {}
  swaps.paths[path] = {
    ...swap,
    beside: [...new Set([...(swap.beside ?? []), copy.path])],
    besideHash: { ...swap.besideHash, [copy.path]: copy.digest },
  }
  writeSwaps(root, swaps)
}

/**
 * A copy beside a file whose clash is over: deleted when it still has the digest it was written with, else kept as a
 * file of the person's own. Answers where it lies now, if anywhere. The caller writes `swaps`.
 */
export function dropBesideCopy(
  root: string,
  copy: string,
  digest: string | undefined,
  of: string,
  swaps: SwapsRecord,
): string | null {
  const file = placeInside(root, copy)
  if (!file || !existsSync(file)) return null
  const seen = fileStamp(file)
  const isOurs = digest !== undefined && fileSha256(file) === digest
  if (!isOurs || !replaceUnedited(root, null, file, seen)) return keepOrLeave(root, copy, of, swaps)
  dropEmptyFolders(root, dirname(file))
  return null
}

/** Nothing for a place out of the copy: this computer's record of clashes may have come with a folder that somebody sent. */
export function placeInside(root: string, copy: string): string | null {
  try {
    return insideCopy(root, copy, 'a copy beside it')
  } catch {
    return null
  }
}
