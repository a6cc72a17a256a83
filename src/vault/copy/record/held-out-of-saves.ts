import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { markedViews } from './marked-views.ts'
import { readSettleFirst } from './settle-first-record.ts'
import { liveSwaps, shownFiles } from './swaps-record.ts'

/**
 * The project paths that no save may take: swapped-in versions, copies and views beside them, texts with both versions
 * between marked lines, kept copies.
 */
export async function heldOutOfSaves(root: string): Promise<string[]> {
  const marked = await markedViews(root)
  const swaps = liveSwaps(root)
  return [
    ...shownFiles(swaps),
    ...marked.flatMap(({ at, outOfView }) => (outOfView ? [] : [at])),
    // Where such a text was moved, the clashing file itself would be deleted for everybody.
    ...marked.flatMap(({ clash }) => (existsSync(join(root, clash)) ? [] : [clash])),
    ...(readSettleFirst(root)?.beside ?? []),
    ...(swaps.kept ?? []).map(copy => copy.path),
  ]
}
