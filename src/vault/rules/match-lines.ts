/** The most edits a matching searches for before it gives up. */
export const EDIT_CAP = 20_000

/** The lines of a text, each with its line end. */
export function splitLines(_text: string): string[] {
  throw new Error('not built')
}

/** For each old line the index of the new line it is matched with, or -1; nothing past the cap. */
export function matchLines(
  _oldLines: readonly string[],
  _newLines: readonly string[],
  _cap = EDIT_CAP,
): Int32Array | undefined {
  throw new Error('not built')
}
