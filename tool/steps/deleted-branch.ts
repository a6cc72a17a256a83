import { shellWord } from '../../src/base/shell-word.ts'
import { branchGraph } from '../../src/vault/history/branches/branch-list.ts'
import { readPosition } from '../../src/vault/history/position.ts'
import { savesApart } from '../../src/vault/history/saves-apart.ts'
import { count } from '../answers/answer.ts'
import type { Asked } from '../asked/project-named.ts'

/** How a branch comes back that is about to be deleted, when it has saves that the copy's own branch lacks. */
export async function wayBackTo({ root, project }: Asked, branch: string): Promise<string | undefined> {
  const latest = (await branchGraph(root).catch(() => undefined))?.get(branch)?.latest
  const position = latest ? await readPosition(root) : null
  const apart = latest && position ? await savesApart(root, position.tip, latest, { localOnly: true }) : null
  if (!latest || !position || !apart || apart.other.length === 0) return undefined
  const name = shellWord(project.name)
  const back = `quarn restore ${name} --save ${latest.slice(0, 12)} --reset`
  return `it had ${count(apart.other.length, 'save')} that ${position.branchName} lacks: \`${back}\` and then \`quarn branch ${name} new ${shellWord(branch)}\` bring it back`
}
