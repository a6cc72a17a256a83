/** Writes what was edited in swapped-in versions into their set-aside files; answers the places written. */
export function carrySwappedEdits(root: string): string[] {
  throw new Error(`not built: ${root}`)
}

/** Before a commit: edits of swapped-in versions are staged as theirs, and what no save may take is unstaged. */
export async function holdSwapped(root: string): Promise<void> {
  throw new Error(`not built: ${root}`)
}
