import { type FSWatcher, lstatSync, type Stats, watch } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, join, sep } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { pathKey } from '../../install/path-key.ts'

/** Names whose changes nobody asks for; on Linux they cost no watch. `isTop`: directly in the watched folder. */
type SkipTest = (name: string, isTop: boolean) => boolean

/** Called with a changed path inside the folder, "/"-separated, or without one when the system lost track. */
type OnTreeChange = (path: string | undefined) => void

export type TreeWatch = {
  close(): void
  /** The system had no watch left for some of the folders: nothing is heard of what changes there. */
  isPartial?: boolean
  /** The folder itself went away, if only for a moment, as with a loose cable: nothing more is heard. */
  hasEnded?: boolean
}

/**
 * Watches a folder with everything below it, without keeping the process alive. Linux has no such watch of its own and
 * gets one for each folder, of which `most` bounds the number; elsewhere it is the system's.
 */
export function watchTree(
  folder: string,
  skip: SkipTest,
  onChange: OnTreeChange,
  platform: NodeJS.Platform = process.platform,
  most?: number,
): TreeWatch {
  return platform === 'linux' ? watchFolders(folder, skip, onChange, most) : watchNatively(folder, skip, onChange)
}

function watchNatively(folder: string, skip: SkipTest, onChange: OnTreeChange): TreeWatch {
  const watcher: FSWatcher = watch(folder, { recursive: true, persistent: false }, (_event, name) => {
    const path = name?.split(sep).join('/')
    if (!path?.split('/').some((name, depth) => skip(name, depth === 0))) onChange(path || undefined)
  })
  const watching: TreeWatch = { close: () => watcher.close() }
  watcher.on('error', () => {
    watching.hasEnded = true
    onChange(undefined)
  })
  return watching
}

/** The file system's clock runs a little behind the process's own. */
const CLOCK_STEP_MS = 20

/** The first look lets the process do its other things this often. */
const LOOK_MS = 10

/**
 * The system keeps 16,384 changes for a process that is busy, and drops all that come after them without a word. Where
 * nearly as many come at once, some may be missing.
 */
const MANY_AT_ONCE = 12_000

/** What each tree does then: all of them share what the system keeps. */
const lookAgain = new Set<() => void>()
let atOnce = 0

function countChange(): void {
  if (atOnce++ > 0) return
  setImmediate(() => {
    const isMany = atOnce > MANY_AT_ONCE
    atOnce = 0
    if (isMany) for (const again of lookAgain) again()
  })
}

/** One watched folder; `path` is its place in the tree, "" for the topmost. */
type Folder = { path: string; inside: Map<string, Folder>; watch?: FSWatcher; ended?: boolean }

/** Watches each folder of a tree by itself, as Linux has no watch for whole trees; at most so many, if that is said. */
function watchFolders(top: string, skip: SkipTest, onChange: OnTreeChange, most = Number.POSITIVE_INFINITY): TreeWatch {
  let tree: Folder = { path: '', inside: new Map() }
  let hasWarned = false
  let watched = 0
  let turnAt = performance.now()
  const watching: TreeWatch = {
    close() {
      lookAgain.delete(again)
      end(tree)
    },
  }
  lookAgain.add(again)
  void look(tree, Date.now() - CLOCK_STEP_MS)
  return watching

  /** Folders may have been made unheard. */
  function again(): void {
    end(tree)
    tree = { path: '', inside: new Map() }
    watched = 0
    void look(tree, Date.now() - CLOCK_STEP_MS)
    onChange(undefined)
  }

  /** Watches a folder and what is below it, and tells of the files in it that changed since then. */
  async function look(folder: Folder, since: number): Promise<void> {
    if (watched >= most) return
    watched++
    const place = join(top, folder.path)
    try {
      // Before it is read, so that nothing falls between the two.
      folder.watch = watch(place, { persistent: false }, (event, name) => heard(folder, event, name))
      folder.watch.on('error', error => lost(error))
      // What was deleted in it, or moved into it, has no other trace.
      if (folder !== tree && changedSince(place, since)) onChange(folder.path)
      const entries = await readdir(place, { withFileTypes: true })
      for (const entry of entries) {
        if (performance.now() - turnAt > LOOK_MS) {
          await nextTurn()
          turnAt = performance.now()
        }
        if (folder.ended) return
        const path = pathIn(folder, entry.name)
        if (skip(entry.name, folder === tree)) continue
        if (entry.isDirectory()) await enter(folder, entry.name, since)
        else if (changedSince(join(top, path), since)) onChange(path)
      }
    } catch (error) {
      // One that is gone again is told by the folder it was in.
      if (!folder.ended && (error as NodeJS.ErrnoException).code !== 'ENOENT') lost(error as Error)
    }
  }

  /** A folder made while the one above it is looked through is met twice. */
  async function enter(above: Folder, name: string, since: number): Promise<void> {
    if (above.inside.has(name)) return
    const folder: Folder = { path: pathIn(above, name), inside: new Map() }
    above.inside.set(name, folder)
    await look(folder, since)
  }

  function heard(folder: Folder, event: string, name: string | null): void {
    countChange()
    // Linux always names what changed.
    if (folder.ended || name === null || skip(name, folder === tree)) return
    const path = pathIn(folder, name)
    // It may be there again.
    if (folder === tree && event === 'rename' && name === basename(top) && !foundAt(join(top, name)))
      watching.hasEnded = true
    if (isOwnEvent(folder, event, name)) return
    onChange(path)
    if (event !== 'rename') return
    // Whatever had this name is gone; a folder that has it now is another one, and everything in it is news.
    const before = folder.inside.get(name)
    if (before) end(before)
    folder.inside.delete(name)
    if (foundAt(join(top, path))?.isDirectory()) void enter(folder, name, 0)
  }

  /** What befalls the folder itself comes under its own name, as if it were in itself; the folder above tells it, too. */
  function isOwnEvent(folder: Folder, event: string, name: string): boolean {
    if (name !== basename(folder.path || top)) return false
    const place = join(top, folder.path)
    return !foundAt(event === 'rename' ? place : join(place, name))
  }

  function lost(error: Error): void {
    if (!hasWarned) console.warn(`[watch] ${top} is not watched whole: ${error.message}`)
    hasWarned = true
    if ((error as NodeJS.ErrnoException).code === 'ENOSPC') watching.isPartial = true
    onChange(undefined)
  }
}

function pathIn(folder: Folder, name: string): string {
  return folder.path === '' ? name : `${folder.path}/${name}`
}

function changedSince(file: string, since: number): boolean {
  return since === 0 || (foundAt(file)?.ctimeMs ?? 0) >= since
}

/** What can't be looked at is nothing here: whoever saves the project tells why. */
function foundAt(path: string): Stats | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false })
  } catch {
    return undefined
  }
}

function end(folder: Folder): void {
  folder.ended = true
  folder.watch?.close()
  for (const below of folder.inside.values()) end(below)
}

/** The folder watches of this process, by project path. */
export const watches = new Map<string, TreeWatch>()

export function isWatched(root: string): boolean {
  return watches.has(root) || watchedAt(root) !== undefined
}

/** The project watched here that a path of another process means. */
export function watchedAt(path: string): string | undefined {
  return [...watches.keys()].find(watched => pathKey(watched) === pathKey(path))
}

export function closeWatch(root: string): void {
  const watch = watches.get(root)
  watches.delete(root)
  try {
    watch?.close()
  } catch {}
}

export function closeAllWatches(): void {
  for (const root of [...watches.keys()]) closeWatch(root)
}
