import { chmodSync, existsSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileSha256, sameBytes } from '../../../base/file-sha256.ts'
import { flushToDiskSync } from '../../../base/flush-to-disk.ts'
import { fileAt, keptTo } from './file-at.ts'
import { dropTmp, exchange, keepAlso, moveInto, tmpIn } from './scratch.ts'

/**
 * Whether a file is as a save has it, by default the copy's current one, so that replacing it loses nothing. A file that
 * cannot be compared counts as unsaved, and so does a file missing here that the save holds.
 */
export async function savedHere(root: string, path: string, save?: string): Promise<boolean> {
  const scratch = tmpIn(root, 'saved')
  try {
    const saved = await (save ? fileAt(root, path, save, scratch) : keptTo(root, path, scratch))
    if (saved === 'written') return sameBytes(join(root, path), scratch)
    return saved === 'absent' && !existsSync(join(root, path))
  } finally {
    dropTmp(scratch)
  }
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

/**
 * Puts a file in place of a text that looked so. What somebody typed there until the last moment stays instead, the file
 * stays where it was, and the answer is false.
 */
export function replaceUnedited(root: string, from: string, to: string, seen: string): boolean {
  // The disk takes its time, in which somebody may type.
  flushToDiskSync(from)
  if (fileStamp(to) !== seen) return false
  const was = exchange(root, from, to, false)
  if (was === undefined) return true
  const isEdited = isWrittenSince(was, seen)
  if (isEdited) {
    keepAlso(to, from)
    moveInto(was, to, false)
  }
  dropTmp(was)
  return !isEdited
}

/** Whether somebody wrote to a file that looked so until it was replaced; `was` is where `exchange` left it. */
export function isWrittenSince(was: string, seen: string): boolean {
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

const SECOND = 1_000_000_000n
