import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import type { BranchEntry } from '../../src/vault/engine/history-records.ts'
import { readPosition } from '../../src/vault/history/position.ts'
import { readBranchListVault } from '../../src/vault/history/read-branches.ts'
import { savesApart } from '../../src/vault/history/saves-apart.ts'
import { branchesOf, createBranch, deleteBranch, mergeBranch, switchBranch } from '../../src/vault/index.ts'
import { isPublished } from '../../src/vault/projects/projects-file.ts'
import { type Answer, advise, adviseOn, answer, count, refuse, refuseCall, shown } from '../answer.ts'
import { type Asked, callFor, cutAtVerb, inProject, onlyProject } from '../project-named.ts'

type Options = { message?: string; yes?: true }
type Work = (asked: Asked, name: string, options: Options) => Promise<void>

const ACTIONS: Record<string, Work> = {
  async new(asked, name) {
    answer(
      asBranch(await createBranch(asked.root, name), name),
      ({ branch }) =>
        `${shown(branch)} starts here: \`${callFor(asked, 'branch', 'switch', shellWord(branch))}\` moves to it`,
    )
  },
  async switch(asked, name, { yes }) {
    const moved = asBranch(await switchBranch(asked.root, name, undefined, yes ? { yes } : {}), name)
    answer(moved, ({ branch }) => `on ${shown(branch)} now`)
    if (moved.ok) advise(moved.aside)
    if (moved.keptNeverShare) advise(`still never shared: ${moved.keptNeverShare.join(', ')}`)
    adviseOn(moved, asked)
  },
  async delete(asked, name) {
    const wayBack = await wayBackTo(asked, name)
    const deleted = asBranch(await deleteBranch(asked.root, name), name)
    answer(deleted, done => `${shown(name)} is deleted${'vault' in done && done.vault ? ', in the cloud too' : ''}`)
    if (deleted.ok) advise(wayBack)
    adviseOn(deleted, asked)
  },
  async merge(asked, name, { message }) {
    const merged = asBranch(await mergeBranch(asked.root, name, message), name)
    answer(merged, ({ target, upToDate }) =>
      upToDate
        ? `nothing to merge: ${shown(target)} holds all of ${shown(name)}`
        : `${shown(name)} is merged into ${shown(target)}`,
    )
    advise(merged.aside)
    adviseOn(merged, asked)
  },
}

/** The vault calls branches versions, as its page does; this tool does not. */
function asBranch<A extends Answer>(given: A, name: string): A {
  if (given.ok || !given.error) return given
  if (given.error === `no version called ${name}`)
    return { ...given, error: `no branch is called ${shown(name)}: \`quarn branch\` lists them` }
  const isMeant = /\b(which|another|the|a) version(?='s name|\?$| first$| this copy is on$| be called\?$)/
  return { ...given, error: given.error.replace(isMeant, '$1 branch') }
}

export function branch(command: Command): void {
  command
    .usage('[project] [new|switch|merge|delete <name>] [options]')
    .argument('[words...]')
    .option('-m, --message <text>', 'the message of a merge')
    .option('-y, --yes', 'also when a switch brings down more than the download limit')
    .addHelpText(
      'after',
      '\nExamples:\n  quarn branch                    lists them\n  quarn branch new draft\n  quarn branch plans merge draft',
    )
    .action((words: string[], options: Options) => {
      const { place, verb = '', rest: names } = cutAtVerb(words, Object.keys(ACTIONS))
      if (verb === '' && words.length > 1) return refuseCall('new, switch, merge or delete?')
      const found = verb === '' && words.length > 0 ? onlyProject(words) : undefined
      // Inside a project, the word is mostly meant as a branch.
      if (typeof found === 'string' && typeof onlyProject([]) !== 'string') {
        const name = shellWord(words[0]!)
        refuse(found)
        return advise(`  for a branch: quarn branch new ${name}, or quarn branch switch ${name}`)
      }
      return inProject(place, async asked => {
        const work = ACTIONS[verb]
        if (!work) answer(await branchesOf(asked.root, isPublished(asked.root)), ({ branches }) => branches.map(line))
        else if (names.length !== 1) refuseCall(`${verb} which branch? Give one name`)
        else await work(asked, names[0]!, options)
      })
    })
}

function line({ name, current, remote, from, moved }: BranchEntry): string {
  const notes = [from && `from ${shown(from)}`, remote && 'only in the cloud', moved && 'differs from the cloud']
  const said = notes.filter(Boolean).join(', ')
  return `${current ? '*' : ' '} ${shown(name)}${said ? `  (${said})` : ''}`
}

/** How a branch comes back that is about to be deleted, when it has saves that the copy's own branch lacks. */
async function wayBackTo({ root, project }: Asked, branch: string): Promise<string | undefined> {
  // Others may have sent more to it than this copy has.
  const known = (await readBranchListVault(root).catch(() => undefined))?.graph.get(branch)
  const latest = known?.remoteLatest ?? known?.latest
  const position = latest ? await readPosition(root) : null
  const apart = latest && position ? await savesApart(root, position.tip, latest) : null
  if (!latest || !position || !apart || apart.other.length === 0) return undefined
  const call = (words: string) => `\`quarn ${words}\``
  const [name, again] = [shellWord(project.name), shellWord(branch)]
  const steps = [
    call(`branch ${name} new ${again}`),
    call(`branch ${name} switch ${again}`),
    call(`restore ${name} --save ${latest.slice(0, 12)}`),
  ]
  return `it had ${count(apart.other.length, 'save')} that ${position.branchName} lacks: ${steps.join(', ')} bring them back`
}
