import { lstatSync, readlinkSync, rmSync } from 'node:fs'
import { cp, readdir, rename, rmdir, unlink } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { canBeCopied, entriesOf, isFolder } from '../../base/files-and-folders.ts'
import { flushToDisk } from '../../base/flush-to-disk.ts'
import { fewAtATime, inSteps, pause } from '../../base/pause.ts'
import { removeWhole } from '../../base/remove-whole.ts'
import { DOT } from '../engine/vault-paths.ts'
import { DOT_IGNORE } from '../never-share/never-share-list.ts'
import { MANIFEST_FILE } from '../projects/manifest.ts'

const COPYING = { recursive: true, preserveTimestamps: true, verbatimSymlinks: true, filter: canBeCopied }
/** So far the times of files may lie behind the clock: some drives keep every second one. */
const CLOCK_MS = 2000

/**
 * Copies a file or folder to where nothing is yet; nothing stays of a copy that failed, or that the process was stopped
 * in. Two names that are one on the other drive end it, as only one of the texts would arrive.
 */
export async function copyWhole(from: string, target: string): Promise<number> {
  const startedAt = Date.now() - CLOCK_MS
  const drop = () => rmSync(target, { recursive: true, force: true, maxRetries: 5 })
  process.once('exit', drop)
  try {
    await cp(from, target, { ...COPYING, force: false, errorOnExist: true }).catch(tellNamesakes)
    // The original is often deleted next: what was written there while its copy was made comes along.
    const again = Date.now() - CLOCK_MS
    await cp(from, target, { ...COPYING, filter: (path, copy) => isFolderOrNew(path, copy, startedAt) })
    return again
  } catch (error) {
    await removeWhole(target).catch(() => {})
    throw error
  } finally {
    process.off('exit', drop)
  }
}

function tellNamesakes(error: NodeJS.ErrnoException): never {
  if (error.code !== 'ERR_FS_CP_EEXIST') throw error
  throw new Error(`that drive can't hold ${error.path} beside a file whose name is the same there: rename one first`)
}

function isFolderOrNew(path: string, copy: string, since: number): boolean {
  const found = lstatSync(path, { throwIfNoEntry: false })
  if (found?.isDirectory()) return true
  return found !== undefined && found.ctimeMs >= since && canBeCopied(path) && !isSameLink(path, copy)
}

/** Copied once more, a link that leads nowhere would end the copy. */
function isSameLink(path: string, copy: string): boolean {
  const isLink = [path, copy].every(one => lstatSync(one, { throwIfNoEntry: false })?.isSymbolicLink())
  return isLink && readlinkSync(path) === readlinkSync(copy)
}

/**
 * As `copyWhole`, for a caller that deletes the original next: a power cut may not take the copy then. Answers since when
 * something may have been written there that the copy lacks.
 */
export async function copyForGood(from: string, target: string): Promise<number> {
  const since = await copyWhole(from, target)
  const below = lstatSync(target).isDirectory() ? await readdir(target, { recursive: true, withFileTypes: true }) : []
  const inside = below.filter(entry => entry.isFile() || entry.isDirectory())
  await flushToDisk([target, ...inside.map(({ parentPath, name }) => join(parentPath, name))])
  return since
}

/**
 * Deletes what `copyForGood` copied. It gives up its name first, so that no program writes there any more, and what was
 * written until then comes along.
 */
export async function deleteCopied(from: string, target: string, since: number): Promise<void> {
  const away = join(dirname(from), `.velloran-moved-${basename(from)}`)
  const isAway = await rename(from, away).then(
    () => true,
    () => false,
  )
  const old = isAway ? away : from
  const history = join(old, DOT)
  try {
    await cp(old, target, { ...COPYING, filter: (path, copy) => path !== history && isFolderOrNew(path, copy, since) })
    // What is left when this is cut short must not pass for a project whose files were deleted.
    if (isFolder(old)) await removeWhole(history)
    await removeWhole(old)
  } catch (error) {
    if (isAway) await rename(away, from).catch(() => {})
    throw error
  }
}

const TRIES = 20
const WAIT_MS = 150
const BUSY = new Set(['EPERM', 'EACCES', 'EBUSY'])

/** Moves a file or folder; what somebody holds open for long, or what goes to another disk, is copied over. */
export async function moveOut(from: string, to: string): Promise<void> {
  for (let attempt = 1; attempt <= TRIES; attempt++) {
    if (attempt > 1) await wait(WAIT_MS)
    try {
      return await rename(from, to)
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      if (code === 'EXDEV') break
      if (!BUSY.has(code)) throw error
    }
  }
  await deleteCopied(from, to, await copyForGood(from, to))
}

/**
 * Deletes a folder with everything in it; engine runs that still end in it are waited out. A copy's history goes first:
 * what is left when this is cut short must not pass for a project whose files somebody deleted.
 */
export async function deleteFolder(folder: string): Promise<void> {
  for (const path of [join(folder, DOT), folder]) await removeWhole(path)
}

/** So far the time that a file gets may lie behind the clock. */
const COARSE_MS = 10

/** A time by which files that are changed from now on differ from all others. */
export async function fromNowOn(): Promise<number> {
  await wait(COARSE_MS + 1)
  return Date.now() - COARSE_MS
}

/** Of folders only one that was moved here: what came into another shows by itself. */
function isChanged(path: string, since: number): boolean {
  const found = lstatSync(path, { throwIfNoEntry: false })
  if (!found || OURS.has(basename(path))) return false
  return found.ctimeMs >= since && !(found.isDirectory() && found.mtimeMs >= since)
}

/** Written by the looks at a copy, too. */
const OURS = new Set([DOT_IGNORE, MANIFEST_FILE])

/** What somebody has changed in a copy's folder since, beside its history. */
export async function changedSince(folder: string, since: number): Promise<string[]> {
  const changed: string[] = []
  const look = async (at: string) => {
    for (const entry of entriesOf(at)) {
      await pause()
      const path = join(at, entry.name)
      if (path === join(folder, DOT)) continue
      if (isChanged(path, since)) changed.push(path)
      else if (entry.isDirectory()) await look(path)
    }
  }
  await look(folder)
  return changed
}

const FILES_AT_ONCE = 16

/** Deletes a copy's folder as `deleteFolder` does, but for the files that somebody writes meanwhile; answers those. */
export async function deleteUnchanged(folder: string, since: number): Promise<string[]> {
  const kept: string[] = []
  const clear = async (at: string) => {
    const [files, folders]: [string[], string[]] = [[], []]
    await inSteps(entriesOf(at), entry => {
      const path = join(at, entry.name)
      const list = isChanged(path, since) ? kept : entry.isDirectory() ? folders : files
      list.push(path)
    })
    // What can't go at once is tried for longer, with its folder.
    await fewAtATime(files, FILES_AT_ONCE, file => unlink(file).catch(() => {}))
    for (const path of folders) await clear(path)
    if (kept.length === 0) await removeWhole(at)
    else await rmdir(at).catch(() => {})
  }
  await removeWhole(join(folder, DOT))
  await clear(folder)
  return kept
}
