import type { Stats } from 'node:fs'

/** Two changes within one tick of the file system's clock leave the same times. Some drives count whole seconds, or two. */
const CLOCK_TICK_MS = 20
const COARSE_TICK_MS = 2500

/** Whether another change could leave the same times as the last one did. */
export function isFresh({ mtimeMs, ctimeMs }: Pick<Stats, 'mtimeMs' | 'ctimeMs'>, now = Date.now()): boolean {
  const newest = Math.max(mtimeMs, ctimeMs)
  if (newest <= now - COARSE_TICK_MS) return false
  const isCoarse = mtimeMs % 1000 === 0 || ctimeMs % 1000 === 0
  return isCoarse || newest > now - CLOCK_TICK_MS
}
