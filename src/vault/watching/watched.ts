import { pathKey } from '../../install/path-key.ts'
import type { TreeWatch } from './watch-tree.ts'

/** The folder watches of this process, by project path. */
export const watches = new Map<string, TreeWatch>()

export function isWatched(path: string): boolean {
  return watches.has(path) || [...watches.keys()].some(watched => pathKey(watched) === pathKey(path))
}

export function closeWatch(path: string): void {
  const watch = watches.get(path)
  watches.delete(path)
  try {
    watch?.close()
  } catch {}
}

export function closeAllWatches(): void {
  for (const path of [...watches.keys()]) closeWatch(path)
}
