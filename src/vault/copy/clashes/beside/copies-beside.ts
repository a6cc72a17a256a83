import { existsSync, rmSync } from 'node:fs'
import { fileSha256 } from '../../../../base/file-sha256.ts'
import { insideCopy } from '../../../../base/stored-path.ts'
import { commonAncestor } from '../../../history/saves-apart.ts'
import { fileAt } from '../../files/file-at.ts'
import { savedHere } from '../../files/saved-here.ts'
import { copyInto, dropTmp, tmpIn } from '../../files/scratch.ts'
import { besidePath } from './names-beside.ts'
import type { ClashEntry, OtherVersion } from './superposition-record.ts'
import { readSwaps, writeSwaps } from './swaps-record.ts'

/**
 * A copy beside a file, with the digest by which an edit of it is noticed later. Text that no save holds yet has an
 * empty one: such a copy counts as edited, since it may soon be the only place where that text lies.
 */
type Copy = { path: string; digest: string }

type Source = { file: string; digest: string }

/** Lays a copy of one version next to its file, to compare them side by side. */
export async function layBeside(root: string, path: string, version: OtherVersion | undefined): Promise<string> {
  if (!version?.at) throw new Error(`no other version of ${path} to bring in beside it`)
  const copy = layCopy(root, path, version.by, await asideFile(root, version.at), new Set())
  noteCopies(root, path, [copy])
  return copy.path
}

/** Lays a copy of every other version next to a file, and of the text they all came from. */
export async function layAllBeside(
  root: string,
  path: string,
  entry: ClashEntry,
): Promise<{ besides: string[]; original: string | null }> {
  const sources: { by: string; from: Source }[] = []
  for (const { at, by } of entry.versions) if (at) sources.push({ by, from: await asideFile(root, at) })
  const original = await originalOf(root, path, entry)
  const taken = new Set<string>()
  const laid: Copy[] = []
  try {
    for (const { by, from } of sources) laid.push(layCopy(root, path, by, from, taken))
    const first =
      original && layCopy(root, path, 'original', { file: original, digest: fileSha256(original) ?? '' }, taken)
    if (first) laid.push(first)
    if (laid.length === 0) throw new Error(`no other version of ${path} to bring in beside it`)
    noteCopies(root, path, laid)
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

async function asideFile(root: string, place: string): Promise<Source> {
  const file = insideCopy(root, place, "a set-aside version's place")
  if (!existsSync(file)) throw new Error(`the set-aside version ${place} is missing here: sync, then try again`)
  const digest = fileSha256(file) ?? ''
  return { file, digest: (await savedHere(root, place)) ? digest : '' }
}

function layCopy(root: string, path: string, word: string, from: Source, taken: Set<string>): Copy {
  const copy = besidePath(root, path, word, readSwaps(root).paths[path]?.besideHash ?? {}, taken)
  taken.add(copy.toLowerCase())
  copyInto(root, from.file, insideCopy(root, copy, 'a copy beside it'))
  return { path: copy, digest: from.digest }
}

function noteCopies(root: string, path: string, copies: Copy[]): void {
  const swaps = readSwaps(root)
  const swap = swaps.paths[path] ?? {}
  swaps.paths[path] = {
    ...swap,
    beside: [...new Set([...(swap.beside ?? []), ...copies.map(copy => copy.path)])],
    besideHash: { ...swap.besideHash, ...Object.fromEntries(copies.map(copy => [copy.path, copy.digest])) },
  }
  writeSwaps(root, swaps)
}
