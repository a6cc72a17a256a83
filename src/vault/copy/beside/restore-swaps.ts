import { type LiftedSwaps, NOTHING_LIFTED, restoreLifted } from './lift-swaps.ts'
import { swapOwnAfterTransfer } from './swap.ts'

/** After an engine run around which versions were lifted: they are shown again, and so are the person's own. Never throws. */
export async function restoreSwaps(root: string, lifted: LiftedSwaps | null = NOTHING_LIFTED): Promise<void> {
  if (!lifted) return
  try {
    await restoreLifted(root, lifted)
    await swapOwnAfterTransfer(root)
  } catch (error) {
    console.warn(`[superposition] ${root}: the swaps were not put back after the sync: ${(error as Error).message}`)
  }
}
