/** The project paths that no save may take: swapped-in versions, copies beside, kept copies. */
export function heldOutOfSaves(root: string): string[] {
  throw new Error(`not built: ${root}`)
}
