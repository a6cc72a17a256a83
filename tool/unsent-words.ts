import { shellWord } from '../src/base/shell-word.ts'
import { howItStands } from '../src/vault/copy/standing/how-it-stands.ts'
import type { UnsentBranch } from '../src/vault/history/unsent-branches.ts'
import { shown } from './answer.ts'

/** What other branches still hold that is nowhere else, and how it gets there. */
export async function unsentWords(root: string, name: string): Promise<string[]> {
  const { unsent } = await howItStands(root, 'unsent')
  return unsent.map(branch => wordsOf(name, branch))
}

function wordsOf(name: string, { name: branch, deleted, why }: UnsentBranch): string {
  const project = shellWord(name)
  if (deleted)
    return `somebody deleted ${shown(branch)} in the cloud, and its saves are only here: \`quarn branch ${project} switch ${shellWord(branch)}\` and then \`quarn push ${project}\` bring it back`
  const next = why ? `the vault did not take them (${shown(why)})` : `\`quarn push ${project}\` sends them`
  return `saves on ${shown(branch)} are not sent yet: ${next}`
}
