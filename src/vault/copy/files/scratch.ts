import { randomBytes } from 'node:crypto'
import { chmodSync, copyFileSync, linkSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { entriesOf } from '../../../base/files-and-folders.ts'
import { flushToDiskSync } from '../../../base/flush-to-disk.ts'
import { recordedPidAlive } from '../../../base/process-alive.ts'
import { renameOver } from '../../../base/replace-file.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { isRecent } from '../../../base/times.ts'

const SCRATCH = '.quarn/velloran-tmp'
const LEFT_BEHIND_MS = 24 * 60 * 60 * 1000
/** An operation on many files asks for a path for each: the folder is not read every time. */
const SWEEP_EVERY_MS = 60 * 60 * 1000
/** Under these tags a process that died may have left a person's only copy of an edit, or the place of one: never swept. */
const PRECIOUS = /^(rewound|unplaced)-/

const sweptAt = new Map<string, number>()

/** A fresh path of the caller's own in the copy's scratch folder; nothing lies there yet. */
export function tmpIn(root: string, tag: string): string {
  const folder = join(root, SCRATCH)
  const isOld = mkdirSync(folder, { recursive: true }) === undefined
  if (isOld && !isRecent(sweptAt.get(folder) ?? 0, SWEEP_EVERY_MS)) {
    // In a folder that somebody sent, a link there could lead to anything of the person's.
    sweep(savedPlace(root, SCRATCH))
    sweptAt.set(folder, Date.now())
  }
  return join(folder, `${tag}-${process.pid}-${Date.now()}-${randomBytes(6).toString('hex')}`)
}

/** Removes what lies at paths that `tmpIn` gave. Other operations' scratch files stay. */
export function dropTmp(...paths: string[]): void {
  for (const path of paths) {
    if (!isScratch(path)) throw new Error(`${path} is no scratch file`)
    try {
      rmSync(path, { recursive: true, force: true })
    } catch {}
  }
}

export function isScratch(path: string): boolean {
  return dirname(path).replaceAll('\\', '/').endsWith(SCRATCH)
}

/**
 * Renames a file or folder over its target. The target is never removed first, and keeps its permissions; whether it may
 * be run comes with the file, as with each version of it that a save holds. Who moves many flushes them together.
 */
export function moveInto(from: string, to: string, flush = true): void {
  mkdirSync(dirname(to), { recursive: true })
  // What it replaces may be a text that nobody has besides.
  if (flush) flushToDiskSync(from)
  const there = statSync(to, { throwIfNoEntry: false })
  if (there?.isFile()) {
    const readers = (there.mode & 0o444) >> 2
    chmodSync(from, (there.mode & ~0o111) | (statSync(from).mode & 0o100 ? readers : 0))
  }
  renameOver(from, to)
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

/** What lies at the paths that `tmpIn` gave to processes which have ended since. */
export function leftBehind(root: string, tag: string): string[] {
  const folder = join(root, SCRATCH)
  return entriesOf(folder).flatMap(({ name }) => {
    const [, given, pid, at] = /^(.+)-(\d+)-(\d{13})-[0-9a-z]+$/.exec(name) ?? []
    return given === tag && !recordedPidAlive(Number(pid), Number(at)) ? [join(folder, name)] : []
  })
}

/** What a killed process left behind goes after a day. */
function sweep(folder: string): void {
  for (const name of readdirSync(folder)) {
    const madeAt = Number(/-(\d{13})-[0-9a-z]+$/.exec(name)?.[1] ?? Number.NaN)
    if (PRECIOUS.test(name) || !(Date.now() - madeAt > LEFT_BEHIND_MS)) continue
    rmSync(join(folder, name), { recursive: true, force: true })
  }
}
