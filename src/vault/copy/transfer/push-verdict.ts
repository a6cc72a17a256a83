/** Hears the vault's verdict on an accepted push in a message of a project's notification socket. */
export function noteVerdictRing(root: string, ring: unknown): void {
  throw new Error(`not built: ${root} ${ring}`)
}
