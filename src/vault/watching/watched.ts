import { pathKey } from '../../install/path-key.ts'
import type { TreeWatch } from './watch-folders.ts'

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
