import { shellWord } from '../src/base/shell-word.ts'
import { firstFew } from '../src/base/texts.ts'
import { howItStands } from '../src/vault/copy/standing/how-it-stands.ts'
import { outgoing } from '../src/vault/history/outgoing.ts'
import type { UnsentBranch } from '../src/vault/history/unsent-branches.ts'
import { count, shown } from './answer.ts'

/** Tells what the cloud makes without, as it has only what was sent. */
export async function notSentWords(root: string): Promise<string | undefined> {
  const [{ unsent }, others] = await Promise.all([outgoing(root), howItStands(root, 'unsent')])
  const names = others.unsent.map(({ name }) => shown(name))
  const parts = [
    ...(unsent ? [count(unsent, 'save')] : []),
    ...(names.length > 0 ? [`what is on ${firstFew(names)}`] : []),
  ]
  return parts.length > 0 ? `without ${parts.join(' and ')}, which you have not sent: \`quarn push\` first` : undefined
}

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
