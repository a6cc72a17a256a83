import type { SwapsRecord } from './swaps-record.ts'

/** A copy beside whose clash is over: deleted when unchanged, else kept as a file of the person's own. */
export function dropBesideCopy(
  root: string,
  copy: string,
  hash: string | undefined,
  of: string,
  swaps: SwapsRecord,
): string | null {
  throw new Error(`not built: ${root} ${copy} ${hash} ${of} ${swaps.v}`)
}

/** Kept copies that a save named are ordinary files from then on. */
export function releaseKept(root: string, paths: string[]): void {
  throw new Error(`not built: ${root} ${paths}`)
}
