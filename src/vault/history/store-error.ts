/** The engine's words for a piece of a save that is not on this machine. */
export const MISSING_PIECE = /address not found|failed reading data for diff|payload not found/i

/** One sentence for the person, from the engine's output. */
export async function readableStoreError(runFolder: string, out: string): Promise<string> {
  throw new Error('not built')
}
