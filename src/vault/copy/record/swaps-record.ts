/** This computer's own view of the clashes; never saved with the project. */
export const SWAPS_FILE = '.quarn/velloran-swaps'

/** `at` is the set-aside version now at the path; `lifted` while an engine run has the kept one there. */
export type PathSwap = { at?: string; beside?: string[]; besideHash?: Record<string, string>; lifted?: boolean }

/** A copy beside that held edits made here when its clash was settled, kept as a file of the person's own. */
export type KeptCopy = { path: string; from: string; of: string; at: number }

export type SwapsRecord = { v: 1; paths: Record<string, PathSwap>; kept?: KeptCopy[] }

export function readSwaps(root: string): SwapsRecord {
  throw new Error(`not built: ${root}`)
}

export function writeSwaps(root: string, swaps: SwapsRecord): void {
  throw new Error(`not built: ${root} ${swaps.v}`)
}

/** The swaps of paths that are still open in the superposition record. */
export function liveSwaps(root: string): SwapsRecord {
  throw new Error(`not built: ${root}`)
}
