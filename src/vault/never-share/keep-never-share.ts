/** Puts back the rule lines that `.quarnignore` held before and lacks now; answers those lines. */
export function keepNeverShare(_root: string, _before: readonly string[] | null): string[] {
  throw new Error('not built')
}

/** The rule lines held before that `.quarnignore` lacks now; nothing is written. */
export function droppedNeverShare(_root: string, _before: readonly string[] | null): string[] {
  throw new Error('not built')
}
