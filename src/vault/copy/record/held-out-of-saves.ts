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
    ...marked.map(({ at }) => at),
    ...(readSettleFirst(root)?.beside ?? []),
    ...(swaps.kept ?? []).map(copy => copy.path),
  ]
}
