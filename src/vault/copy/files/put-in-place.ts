import {
  chmodSync,
  copyFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname } from 'node:path'
import { fileSha256 } from '../../../base/file-sha256.ts'
import { dropEmptyFolders } from '../../../base/files-and-folders.ts'
import { flushToDiskSync } from '../../../base/flush-to-disk.ts'
import { inSteps } from '../../../base/pause.ts'
import { renameOver } from '../../../base/replace-file.ts'
import { dropTmp, tmpIn } from './scratch.ts'

/**
 * Renames a file or folder over its target. The target is never removed first, and keeps its permissions; whether it may
 * be run comes with the file, as with each version of it that a save holds. Who moves many flushes them together.
 */
export function moveInto(from: string, to: string, flush = true): void {
  mkdirSync(dirname(to), { recursive: true })
  // What it replaces may be a text that nobody has besides.
  if (flush) flushToDiskSync(from)
  const there = statSync(to, { throwIfNoEntry: false })
  if (there?.isFile()) chmodSync(from, modeInPlace(from, there.mode))
  renameOver(from, to)
}

/** The mode of a text in place of a file with this one: who may read that may run the text, if it can be run. */
export function modeInPlace(text: string, mode: number): number {
  return (mode & ~0o111) | (statSync(text).mode & 0o100 ? (mode & 0o444) >> 2 : 0)
}

/**
 * The same, but answers where the text lies that was replaced: somebody may have typed into it until the last moment. With
 * nothing to put there the target goes. None when there was none.
 */
export function exchange(root: string, from: string | null, to: string, flush = true): string | undefined {
  const was = tmpIn(root, 'replaced')
  // The disk takes its time. Whoever types meanwhile is not to be overtaken between the two steps below.
  if (flush && from !== null) flushToDiskSync(from)
  const isThere = statSync(to, { throwIfNoEntry: false })?.isFile() === true
  if (isThere && from === null) renameSync(to, was)
  else if (isThere) keepAlso(to, was)
  if (from !== null) moveInto(from, to, false)
  return isThere ? was : undefined
}

/** Gives a file a second name, so that its path is never without one. A disk that knows no such takes a copy. */
export function keepAlso(file: string, as: string): void {
  try {
    linkSync(file, as)
  } catch {
    copyFileSync(file, as)
  }
}

/** Copies a file over its target; readers meet the old bytes or the new ones, never a part. */
export function copyInto(root: string, from: string, to: string): void {
  const scratch = readyCopy(root, from)
  try {
    moveInto(scratch, to, false)
  } finally {
    dropTmp(scratch)
  }
}

/** A copy that the disk holds already, for whoever may not wait between a look at a place and the move there. */
export function readyCopy(root: string, from: string): string {
  const scratch = tmpIn(root, 'copy')
  copyFileSync(from, scratch)
  flushToDiskSync(scratch)
  return scratch
}

/** What a file looks like from outside: two equal answers mean that nobody wrote to it in between. */
export function fileStamp(file: string): string {
  const seen = existsSync(file) ? statSync(file, { throwIfNoEntry: false, bigint: true }) : undefined
  if (!seen) return 'none'
  const stamp = `${seen.ino}-${seen.size}-${seen.mtimeNs}`
  // A drive that keeps whole seconds gives two edits of one second the same time.
  const isExact = [seen.mtimeNs, seen.ctimeNs].some(time => time % SECOND !== 0n)
  return isExact || !seen.isFile() ? stamp : `${stamp}-${fileSha256(file)}`
}

const SECOND = 1_000_000_000n

/**
 * Puts a file, or nothing, in place of a text that looked so. What somebody typed there until the last moment stays instead,
 * the file stays where it was, and the answer is false.
 */
export function replaceUnedited(root: string, from: string | null, to: string, seen: string): boolean {
  const replaced = exchangeUnedited(root, from, to, seen)
  if (replaced?.was !== undefined) dropTmp(replaced.was)
  return replaced !== undefined
}

/**
 * The same for whoever may put it back: answers where the text lies that was replaced, if there was one. Who replaces many
 * files flushes them together.
 */
export function exchangeUnedited(
  root: string,
  from: string | null,
  to: string,
  seen: string,
  flush = true,
): { was: string | undefined } | undefined {
  // The disk takes its time, in which somebody may type.
  if (flush && from !== null) flushToDiskSync(from)
  if (fileStamp(to) !== seen) return undefined
  const was = exchange(root, from, to, false)
  if (was === undefined || !isWrittenSince(was, seen)) return { was }
  if (from !== null) keepAlso(to, from)
  moveInto(was, to, false)
  return undefined
}

/** Whether somebody wrote to a file that looked so until it was replaced; `was` is where `exchange` left it. */
function isWrittenSince(was: string, seen: string): boolean {
  const now = fileStamp(was)
  // Where the disk knows no second names for a file, this is a copy of it.
  return now !== seen && (seen === 'none' || now.split('-', 1)[0] === seen.split('-', 1)[0])
}

/** The same as `replaceUnedited` with a text that was made here. */
export function writeUnedited(root: string, to: string, text: string | Uint8Array, seen: string): boolean {
  const scratch = tmpIn(root, 'text')
  try {
    writeFileSync(scratch, text)
    const there = statSync(to, { throwIfNoEntry: false })
    if (there) chmodSync(scratch, there.mode)
    return replaceUnedited(root, scratch, to, seen)
  } finally {
    dropTmp(scratch)
  }
}

/** The same as `replaceUnedited` with a copy of the file. */
export function copyUnedited(root: string, from: string, to: string, seen: string): boolean {
  const scratch = tmpIn(root, 'copy')
  try {
    copyFileSync(from, scratch)
    return replaceUnedited(root, scratch, to, seen)
  } finally {
    dropTmp(scratch)
  }
}

/** Puts a file, or nothing, in place of a text that looked so; false where somebody has typed there since. */
export type Replace = (from: string | null, to: string, seen: string) => boolean

/**
 * For whoever replaces many files: should the work with them throw, all are put back, but for those that somebody has written
 * to since.
 */
export async function allOrNone<Answer>(root: string, work: (replace: Replace) => Promise<Answer>): Promise<Answer> {
  const replaced: Replaced[] = []
  try {
    return await work((from, place, seen) => {
      const done = exchangeUnedited(root, from, place, seen, false)
      if (done) replaced.push({ place, was: done.was, stamp: fileStamp(place) })
      return done !== undefined
    })
  } catch (error) {
    await inSteps(replaced.toReversed(), one => {
      try {
        putBack(root, one)
      } catch (why) {
        // As where a program holds it open by now: the others come back all the same.
        console.warn(`[vault] ${one.place} could not be put back: ${(why as Error).message}`)
      }
    })
    throw error
  } finally {
    await inSteps(replaced, ({ was }) => was !== undefined && dropTmp(was))
  }
}

/** What lay at a place, and how that looked once it was filled. */
type Replaced = { place: string; was: string | undefined; stamp: string }

function putBack(root: string, { place, was, stamp }: Replaced): void {
  if (fileStamp(place) !== stamp) return
  if (was) return void moveInto(was, place, false)
  rmSync(place, { force: true })
  dropEmptyFolders(root, dirname(place))
}
