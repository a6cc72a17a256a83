import { shellWord } from '../../src/base/shell-word.ts'

/** The ways out of a merge that stopped at files both sides changed. */
export function waitingMergeWords(project: string): string {
  return `a merge is waiting: \`quarn resolve ${shellWord(project)} mine|theirs|file\` finishes it, \`abort\` undoes it`
}
