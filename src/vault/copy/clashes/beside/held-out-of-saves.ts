import { markedViews } from './marked-views.ts'
import { settleFirstCopies } from './settle-first-record.ts'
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
    ...settleFirstCopies(root),
    ...(swaps.kept ?? []).map(copy => copy.path),
  ]
}
