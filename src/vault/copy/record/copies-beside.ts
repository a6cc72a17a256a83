import { existsSync, rmSync } from 'node:fs'
import { insideCopy } from '../../../base/stored-path.ts'
import { commonAncestor } from './common-ancestor.ts'
import { besidePath } from './copy-names.ts'
import { fileAt } from './file-at.ts'
import { fileSha256 } from './file-sha256.ts'
import { copyInto, dropTmp, tmpIn } from './scratch.ts'
import type { ClashEntry, OtherVersion } from './superposition-record.ts'
import { readSwaps, writeSwaps } from './swaps-record.ts'

/** A copy beside a file, with the digest by which an edit of it is noticed later. */
type Copy = { path: string; digest: string }

/** Lays a copy of one version next to its file, to compare them side by side. */
export function layBeside(root: string, path: string, version: OtherVersion | undefined): string {
  if (!version?.at) throw new Error(`no other version of ${path} to bring in beside it`)
  const copy = layCopy(root, path, version.by, asideFile(root, version.at), new Set())
  noteCopies(root, path, [copy])
  return copy.path
}

/** Lays a copy of every other version next to a file, and of the text they all came from. */
export async function layAllBeside(
  root: string,
  path: string,
  entry: ClashEntry,
): Promise<{ besides: string[]; original: string | null }> {
  const places = entry.versions.flatMap(({ at, by }) => (at ? [{ by, file: asideFile(root, at) }] : []))
  const original = await originalOf(root, path, entry)
  const taken = new Set<string>()
  const laid: Copy[] = []
  try {
    for (const { by, file } of places) laid.push(layCopy(root, path, by, file, taken))
    const first = original && layCopy(root, path, 'original', original, taken)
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

function asideFile(root: string, place: string): string {
  const file = insideCopy(root, place, "a set-aside version's place")
  if (!existsSync(file)) throw new Error(`the set-aside version ${place} is missing here: sync, then try again`)
  return file
}

function layCopy(root: string, path: string, word: string, from: string, taken: Set<string>): Copy {
  const copy = besidePath(root, path, word, readSwaps(root).paths[path]?.besideHash ?? {}, taken)
  taken.add(copy.toLowerCase())
  copyInto(root, from, insideCopy(root, copy, 'a copy beside it'))
  return { path: copy, digest: fileSha256(from) ?? '' }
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
