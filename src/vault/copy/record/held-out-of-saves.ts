import { readSettleFirst } from './settle-first-record.ts'
import { liveSwaps } from './swaps-record.ts'

/** The project paths that no save may take: swapped-in versions, copies beside, kept copies. */
export function heldOutOfSaves(root: string): string[] {
  const swaps = liveSwaps(root)
  const shown = Object.entries(swaps.paths).flatMap(([path, swap]) => [
    ...(swap.at ? [path] : []),
    ...(swap.beside ?? []),
  ])
  return [...shown, ...(readSettleFirst(root)?.beside ?? []), ...(swaps.kept ?? []).map(copy => copy.path)]
}
