import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { sameBytes } from '../../../base/file-sha256.ts'
import { readPositionNow } from '../../history/position.ts'
import { keptTo } from '../files/file-at.ts'
import { moveInto } from '../files/put-in-place.ts'
import { withScratch } from '../files/scratch.ts'
import { settledSides } from './beside/join-records.ts'
import { readSuperposed, superposedAt, writeSuperposed } from './beside/superposition-record.ts'
import { readSwaps, writeSwaps } from './beside/swaps-record.ts'

/**
 * Opens clashes again that were settled in the folder alone, as the save of that failed or was cut short: whoever settles
 * them once more may choose otherwise. Without names, it is for all of them where no other is open.
 */
export async function reopenUnsaved(root: string, paths: readonly string[]): Promise<void> {
  const open = Object.keys(readSuperposed(root).paths)
  const isAsked = paths.length > 0 ? paths.some(path => !open.includes(path)) : open.length === 0
  const here = isAsked ? await readPositionNow(root) : undefined
  if (!here) return
  const saved = await superposedAt(root, here.revision)
  for (const [path, entry] of Object.entries(saved.paths)) {
    if (open.includes(path) || (paths.length > 0 && !paths.includes(path))) continue
    const places = entry.versions.flatMap(({ at }) => at ?? [])
    for (const at of places) await bringBack(root, at)
    // The text chosen before may be one of them, and no edit.
    const shown = places.find(at => sameBytes(join(root, path), join(root, at)))
    if (shown) {
      const swaps = readSwaps(root)
      swaps.paths[path] = { ...swaps.paths[path], at: shown }
      writeSwaps(root, swaps)
    }
    const record = readSuperposed(root)
    const sides = settledSides(entry)
    record.paths[path] = entry
    record.settled = (record.settled ?? []).filter(key => !sides.includes(key) || saved.settled?.includes(key))
    writeSuperposed(root, record)
  }
}

async function bringBack(root: string, at: string): Promise<void> {
  if (existsSync(join(root, at))) return
  await withScratch(root, 'reopened', async scratch => {
    if ((await keptTo(root, at, scratch)) === 'written') moveInto(scratch, join(root, at))
  })
}
