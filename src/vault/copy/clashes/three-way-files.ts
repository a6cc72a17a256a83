import { copyFileSync, existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { fittedPath } from '../../../base/file-names.ts'
import { fileSha256 } from '../../../base/file-sha256.ts'
import { lstatAt } from '../../../base/files-and-folders.ts'
import { insideCopy } from '../../../base/stored-path.ts'
import { fileAt, keptTo } from '../files/file-at.ts'
import { moveInto } from '../files/put-in-place.ts'
import { withScratch } from '../files/scratch.ts'
import { savedHere, unsavedFiles } from '../files/unsaved-edits.ts'
import { keepAsOwn } from './beside/kept-copies.ts'
import type { OtherVersion } from './beside/superposition-record.ts'
import { readSwaps, writeSwaps } from './beside/swaps-record.ts'

export function threeWayFiles(root: string, path: string, version: OtherVersion): ThreeWayFiles {
  const { viewed = {} } = readSwaps(root).paths[path] ?? {}
  // A file of the project's own may have such a name, as where an earlier clash was settled with both versions kept.
  const beside = (word: string, number = 1): string => {
    const file = fittedPath(path, `~${word}${number === 1 ? '' : `-${number}`}`)
    return viewed[file] !== undefined || !lstatAt(join(root, file)) ? file : beside(word, number + 1)
  }
  // A maker of such a name must not fall together with the file of that meaning, here or beside a waiting merge.
  const by = ['branch', 'base', 'mine', 'theirs'].includes(version.by) ? `${version.by}-2` : version.by
  return { branch: beside('branch'), other: beside(by), base: beside('base') }
}

/** The files that a three-way view lays beside a clashing file, as project paths. */
export type ThreeWayFiles = { branch: string; other: string; base: string }

export function layBranch(root: string, path: string, files: ThreeWayFiles, from: 'path' | 'tip'): Promise<boolean> {
  return lay(root, path, files.branch, async scratch => {
    if (from === 'path') {
      copyFileSync(join(root, path), scratch)
      // Edits that no save has are the person's own text, also where we copied them to.
      return savedHere(root, path)
    }
    if ((await keptTo(root, path, scratch)) === 'failed')
      throw new Error(`the branch's version of ${path} could not be read at its tip`)
    return true
  })
}

export function layOther(root: string, path: string, files: ThreeWayFiles, version: OtherVersion): Promise<boolean> {
  const { at, save, by, deleted } = version
  return lay(root, path, files.other, async scratch => {
    if (!at || deleted) return true
    if (existsSync(join(root, at))) copyFileSync(join(root, at), scratch)
    else if ((await fileAt(root, path, save, scratch)) === 'failed')
      throw new Error(`${by}'s version of ${path} could not be read (save ${save.slice(0, 12)})`)
    return true
  })
}

/**
 * Lays one file beside a clashing one; when `write` writes nothing, none lies there afterwards. `write` answers whether
 * the text is somewhere else too. What lay there before goes only when that holds for it.
 */
export async function lay(
  root: string,
  path: string,
  beside: string,
  write: (scratch: string) => Promise<boolean>,
): Promise<boolean> {
  const file = insideCopy(root, beside, 'a copy beside it')
  return withScratch(root, 'three', async scratch => {
    const alsoElsewhere = await write(scratch)
    const digest = fileSha256(scratch)
    if (existsSync(file) && fileSha256(file) !== digest) await clear(root, path, beside)
    if (digest === null) return false
    // First on record: a save would send what lies there unknown.
    noteViewed(root, path, beside, alsoElsewhere ? digest : null)
    moveInto(scratch, file)
    return true
  })
}

async function clear(root: string, path: string, beside: string): Promise<void> {
  const unsaved = await unsavedFiles(root, [beside], readSwaps(root).paths[path]?.viewed)
  const swaps = readSwaps(root)
  if (unsaved(beside)) keepAsOwn(root, beside, path, swaps, 'a new view takes its place')
  else rmSync(join(root, beside), { force: true })
  writeSwaps(root, swaps)
}

export function noteViewed(root: string, path: string, written: string, digest: string | null): void {
  const swaps = readSwaps(root)
  const swap = swaps.paths[path] ?? {}
  swaps.paths[path] = { ...swap, viewed: { ...swap.viewed, [written]: digest } }
  writeSwaps(root, swaps)
}
