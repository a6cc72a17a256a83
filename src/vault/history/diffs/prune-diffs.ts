import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'

/** What all kept diffs may weigh together: each is made again in moments. */
const MOST_BYTES = 256 * 1024 ** 2
/** They are weighed again after so much more. */
const MORE_BYTES = 32 * 1024 ** 2

/** The first one is the occasion to weigh those of earlier processes. */
let unweighed = MORE_BYTES

/** Notes that a diff was kept, and removes the oldest ones where there are too many. */
export function noteDiffKept(folder: string, bytes: number): void {
  unweighed += bytes
  if (unweighed < MORE_BYTES) return
  unweighed = 0
  pruneDiffs(folder, MOST_BYTES).catch(() => {})
}

export async function pruneDiffs(folder: string, most: number): Promise<void> {
  const kept: { path: string; at: number; bytes: number }[] = []
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue
    const path = join(entry.parentPath, entry.name)
    const found = await stat(path).catch(() => undefined)
    if (found) kept.push({ path, at: found.mtimeMs, bytes: found.size })
  }
  let total = kept.reduce((sum, { bytes }) => sum + bytes, 0)
  // The newest may be read page by page just now.
  for (const { path, bytes } of kept.sort((a, b) => a.at - b.at).slice(0, -1)) {
    if (total <= most) return
    await rm(path, { force: true })
    total -= bytes
  }
}
