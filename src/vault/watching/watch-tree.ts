import { type FSWatcher, watch as nativeWatch, type Stats } from 'node:fs'
import { relative, sep } from 'node:path'
import { watch as chokidarWatch } from 'chokidar'

/** Names directly in the watched folder whose changes nobody asks for; on Linux they cost no watch. */
export type SkipTest = (firstPart: string) => boolean

/** Called with a changed path inside the folder, "/"-separated, or without one when the system lost track. */
export type OnTreeChange = (path: string | undefined) => void

export type TreeWatch = { close(): void }

/**
 * Watches a folder with everything below it, without keeping the process alive. Linux has no such watch of its own and
 * gets one for each folder; elsewhere it is the system's.
 */
export function watchTree(
  folder: string,
  skip: SkipTest,
  onChange: OnTreeChange,
  platform: NodeJS.Platform = process.platform,
): TreeWatch {
  return platform === 'linux' ? watchFolders(folder, skip, onChange) : watchNatively(folder, skip, onChange)
}

function watchNatively(folder: string, skip: SkipTest, onChange: OnTreeChange): TreeWatch {
  const watcher: FSWatcher = nativeWatch(folder, { recursive: true, persistent: false }, (_event, name) => {
    const path = name?.split(sep).join('/')
    if (!path || !skip(path.split('/', 1)[0]!)) onChange(path || undefined)
  })
  watcher.on('error', () => onChange(undefined))
  return watcher
}

/** The file system's clock runs a little behind the process's own. */
const CLOCK_STEP_MS = 20

function watchFolders(folder: string, skip: SkipTest, onChange: OnTreeChange): TreeWatch {
  const startedAt = Date.now() - CLOCK_STEP_MS
  let ready = false
  const partsOf = (path: string) => relative(folder, path).split(sep)
  const watcher = chokidarWatch(folder, {
    persistent: false,
    followSymlinks: false,
    // It would pass over every name that ends in "~", which is a file like any other.
    atomic: false,
    ignored: path => skip(partsOf(path)[0]!),
  })
  watcher.on('ready', () => {
    ready = true
  })
  watcher.on('all', (event, path: string, stats?: Stats) => {
    // The first look reports all there is as added; only files that changed since it began are news.
    const isNews = ready || !event.startsWith('add') || (stats?.isFile() === true && stats.ctimeMs >= startedAt)
    if (!isNews) return
    onChange(partsOf(path).join('/') || undefined)
  })
  watcher.once('error', error => {
    console.warn(`[watch] ${folder} is not watched whole: ${error instanceof Error ? error.message : error}`)
  })
  watcher.on('error', () => onChange(undefined))
  return { close: () => void watcher.close() }
}
