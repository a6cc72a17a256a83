/*
 * Asks the search service's index for a folder's children by size and reduces them to what a
 * weight needs, without reading the disk itself.
 */
import { vornideListChildren } from '../service/list-children.ts'
import { isVornideReady } from '../service/request-pipe.ts'

type Weight = { name: string; path: string; size: number; isDir: boolean }

/** What in a project's folder takes the most room, as the search service's index has it. */
export async function childWeights(
  folder: string,
  limit: number,
): Promise<{ ok: true; ready: boolean; entries: Weight[]; total: number }> {
  try {
    if (isVornideReady()) {
      const { entries, totalChildren } = await vornideListChildren(folder, 'size', 0, limit)
      // This comes after the limit, so fewer than `limit` entries may be left, while `total` stays
      // as the service gave it.
      const shown = entries.filter(entry => entry.name !== '.quarn')
      const weights = shown.map(({ name, path, size, isDir }) => ({ name, path, size, isDir }))
      return { ok: true, ready: true, entries: weights, total: totalChildren }
    }
  } catch {}
  // Reached both when the service isn't ready and when its call throws, so callers see `ready:
  // false` and never a rejection.
  return { ok: true, ready: false, entries: [], total: 0 }
}
