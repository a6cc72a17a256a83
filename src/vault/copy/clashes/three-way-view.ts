export type ThreeWayView =
  | {
      ok: true
      path: string
      sides: { branch: string; other: string; base: string | null }
      merged: boolean
      conflicts?: number
      base: string | null
      branchFrom: 'path' | 'tip'
    }
  | { ok: false; error: string }

/** Lays both versions and their ancestor beside a clashing file, and merges text onto its path. */
export async function resolveThree(
  root: string,
  path: string,
  options: { maker?: string } = {},
): Promise<ThreeWayView> {
  throw new Error(`not built: ${root} ${path} ${options.maker}`)
}
