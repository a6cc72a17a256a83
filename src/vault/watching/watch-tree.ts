import { type FSWatcher, watch } from 'node:fs'
import { sep } from 'node:path'
import { type OnTreeChange, type SkipTest, type TreeWatch, watchFolders } from './watch-folders.ts'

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
