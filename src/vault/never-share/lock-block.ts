export const LOCK_BEGIN =
  "# velloran: the essentials of this project's .quarnignore, never re-included by a ! line (written by the engine; a line you add between these marks is replaced, add yours outside them)"
export const LOCK_END = '# velloran: end'

/** Brings the lock block at the end of `.quarn/ignore` up to date. Throws when it can't be read or written. */
export async function lockEssentials(_root: string): Promise<void> {
  throw new Error('not built')
}

export function lockedBody(_text: string, _locked: readonly string[]): string {
  throw new Error('not built')
}
