import type { IgnorePreset } from '../rules/ignore-presets.ts'

/** The person's never-share list, in a project's root. */
export const DOT_IGNORE = '.quarnignore'

/** The rule lines of a project's never-share list; null when there is none or it can't be read. */
export function neverShareLines(_root: string): string[] | null {
  throw new Error('not built')
}

/** Whether the project shares keys and environment files too (the Nothing preset). */
export function holdsSecretsAt(_root: string): boolean {
  throw new Error('not built')
}

export async function ignoreRulesOf(_root: string): Promise<{ ok: true; rules: string[]; exists: boolean }> {
  throw new Error('not built')
}

export async function setIgnoreRules(
  _root: string,
  _lines: readonly unknown[],
): Promise<{ ok: true; rules: string[] } | { ok: false; error: string }> {
  throw new Error('not built')
}

/** The preset that suits what lies in a folder, or several joined. */
export async function suggestIgnorePreset(_folder: string): Promise<IgnorePreset> {
  throw new Error('not built')
}

/** Whether one of the paths is the never-share list itself. */
export function namesNeverShare(_paths: readonly string[]): boolean {
  throw new Error('not built')
}
