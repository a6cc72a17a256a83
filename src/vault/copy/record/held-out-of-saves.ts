import { markedViews } from './marked-views.ts'
import { readSettleFirst } from './settle-first-record.ts'
import { liveSwaps, viewFilesOf } from './swaps-record.ts'

/**
 * The project paths that no save may take: swapped-in versions, texts with both versions between marked lines, copies
 * and views beside them, kept copies.
 */
export function heldOutOfSaves(root: string): string[] {
  const swaps = liveSwaps(root)
  const shown = Object.entries(swaps.paths).flatMap(([path, swap]) => [
    ...(swap.at ? [path] : []),
    ...(swap.beside ?? []),
    ...viewFilesOf(path, swap),
  ])
  return [
    ...shown,
    ...markedViews(root),
    ...(readSettleFirst(root)?.beside ?? []),
    ...(swaps.kept ?? []).map(copy => copy.path),
  ]
}
