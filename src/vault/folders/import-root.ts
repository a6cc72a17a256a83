import type { WatchSpec } from '../watching/folder-watch.ts'

/** Makes a registered folder a copy with its first save, and watches it. */
export async function importRoot(_spec: WatchSpec): Promise<void> {
  throw new Error('not built')
}
