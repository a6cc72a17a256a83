import type { ViewRules } from '../rules/view-lines.ts'

export type { ViewRules } from '../rules/view-lines.ts'

/** What the copy takes in, read from its view file. */
export function viewRulesOf(copy: string): ViewRules {
  throw new Error('not built')
}

export function setViewRules(
  copy: string,
  lines: string[],
): { ok: true; rules: string[] } | { ok: false; error: string } {
  throw new Error('not built')
}

export type ViewVerdict = { ok: boolean; hasView: boolean; inView: boolean; error?: string }

/** Whether a path is in the copy's view. */
export function viewVerdict(copy: string, path: string, isDir = false): ViewVerdict {
  throw new Error('not built')
}
