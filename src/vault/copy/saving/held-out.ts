/** A changed file that a save does not take, why, and what settles it. */
export type HeldOut = { path: string; why: string; how: string }

export function heldOutWhy(_root: string, _paths: readonly string[]): HeldOut[] {
  throw new Error('not built')
}
