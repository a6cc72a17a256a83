import type { SaveResult } from './save-cycle.ts'

/** The save a person asks for: of the files named, or of what is staged. */
export async function commitPaths(
  _root: string,
  _names?: readonly string[],
  _message?: string,
  _options?: { all?: boolean; yes?: boolean },
): Promise<SaveResult> {
  throw new Error('not built')
}
