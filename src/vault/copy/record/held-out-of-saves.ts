import { readSettleFirst } from './settle-first-record.ts'
import { liveSwaps, viewFilesOf } from './swaps-record.ts'

/** The project paths that no save may take: swapped-in versions, copies and views beside them, kept copies. */
export function heldOutOfSaves(root: string): string[] {
  const swaps = liveSwaps(root)
  const shown = Object.entries(swaps.paths).flatMap(([path, swap]) => [
    ...(swap.at ? [path] : []),
    ...(swap.beside ?? []),
    ...viewFilesOf(path, swap),
  ])
  return [...shown, ...(readSettleFirst(root)?.beside ?? []), ...(swaps.kept ?? []).map(copy => copy.path)]
}
