import type { SwapsRecord } from './swaps-record.ts'

/** Puts the saved versions back at every swapped path before an engine run that moves files. */
export async function liftSwaps(root: string): Promise<SwapsRecord | null> {
  throw new Error(`not built: ${root}`)
}

/** Shows the lifted versions again after the run, and cleans up what belongs to clashes settled meanwhile. */
export async function restoreSwaps(root: string, lifted: SwapsRecord): Promise<void> {
  throw new Error(`not built: ${root} ${lifted.v}`)
}
