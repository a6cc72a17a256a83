export type NamedChanges =
  | { ok: true; byRoot: Map<string, string[]>; unknown: string[] }
  | { ok: false; byRoot: Map<string, string[]>; unknown: []; error: string }

/** The changed files that a person's names, folders and globs select. */
export async function namedChanges(_root: string, _names: readonly string[]): Promise<NamedChanges> {
  throw new Error('not built')
}
