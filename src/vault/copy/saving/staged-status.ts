/** The paths staged for the next save, both sides of a move. */
export function stagedEntries(_statusOutput: string): string[] {
  throw new Error('not built')
}

/** The added and modified files staged for the next save. */
export function stagedFiles(_statusOutput: string): string[] {
  throw new Error('not built')
}

/** An added path in one line of the engine's status. */
export function addedInStatus(_line: string): { path: string; folder: boolean } | null {
  throw new Error('not built')
}
