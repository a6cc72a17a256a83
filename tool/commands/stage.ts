/*
 * Puts changes into the next save or takes them off it. Both commands share one set of arguments,
 * and differ in the function they hand to `stageCommand`. That function gets the resolved paths
 * and, where lines or blocks were named, a choice: with a choice the work goes through `pick`,
 * without one whole files are moved.
 */
import type { Command } from 'commander'
import type { PickChoice } from '../../src/vault/copy/saving/stage-pick.ts'
import { stagePaths, stagePick, unstagePaths } from '../../src/vault/index.ts'
import { advise, answer, count, refuse, shown } from '../answer.ts'
import { type Asked, inProjectAt, projectPaths } from '../project-named.ts'

type Options = { lines?: string; blocks?: string[] }

export function add(command: Command): void {
  stageCommand(command, async (asked, paths, choice) => {
    if (choice) return pick(asked.root, paths, choice, false)
    const staged = await stagePaths(asked.root, paths)
    answer(staged, done => `${count(done.staged, 'file')} more in the next save`)
    // Paths that matched nothing are told after the count, and only on success, as only then does
    // the result carry them.
    if (staged.ok) unknownPaths(staged.unknown)
  })
  command.addHelpText(
    'after',
    '\nExample:\n  quarn add src/main.c --lines 10-40,88-95    only what changed in these lines',
  )
}

export function unstage(command: Command): void {
  stageCommand(command, async (asked, paths, choice) => {
    if (choice) return pick(asked.root, paths, choice, true)
    const unstaged = await unstagePaths(asked.root, paths)
    answer(unstaged, done => `${count(done.unstaged, 'file')} taken off the next save`)
    if (unstaged.ok) unknownPaths(unstaged.unknown)
  })
  command.addHelpText('after', '\nExample:\n  quarn unstage .    the next save takes every change again')
}

/**
 * `work` runs only with at least one path, so neither command has to deal with an empty list.
 */
function stageCommand(
  command: Command,
  work: (asked: Asked, paths: string[], choice?: PickChoice) => Promise<void>,
): void {
  // `--blocks` takes several words, and so swallows the words after it up to the next option.
  // Paths therefore belong before it.
  command
    .usage('[project] <paths...> [options]')
    .argument('[words...]')
    .option('--lines <ranges>', 'only the changes in these lines of the file, as in 10-40,88-95')
    .option('--blocks <ids...>', 'only these change blocks, as `quarn diff --blocks` names them')
    .action((words: string[], { lines, blocks }: Options) =>
      inProjectAt(words, async asked => {
        const paths = projectPaths(asked, asked.rest)
        // Lines win where both options are given; the blocks are then not read. With neither, the
        // choice is undefined, which means whole files.
        if (paths.length === 0) refuse('which files? name them, or . for all')
        else await work(asked, paths, lines ? { lines } : blocks)
      }),
    )
}

async function pick(root: string, paths: string[], choice: PickChoice, unstage: boolean): Promise<void> {
  // Every path gets the same choice, so line ranges given with two files apply to both of them.
  const picked = await stagePick(root, Object.fromEntries(paths.map(path => [path, choice])), { unstage })
  const [refused] = picked.refused
  // A refusal turns the whole answer into a failure only if nothing was staged, and then just the
  // first one is told. With one file staged and one refused, the answer succeeds and the refusal
  // follows as advice.
  if (picked.ok && picked.staged.length === 0 && refused) {
    answer({ ...picked, ok: false as const, error: `${shown(refused.path)}: ${refused.why}` }, () => [])
    return
  }
  answer(picked, ({ staged }) =>
    staged.map(({ path, blocks }) => `${shown(path)}: ${blocks === 'all' ? 'all of it' : count(blocks, 'change')}`),
  )
  advise(picked.refused.map(({ path, why }) => `${shown(path)}: ${why}`))
}

function unknownPaths(unknown: string[] = []): void {
  if (unknown.length === 0) return
  advise(`not changed: ${unknown.map(shown).join(', ')}`)
  // Sets the exit code without ending the process: the files that were found are done, yet a
  // script can still tell that some name was not.
  process.exitCode = 1
}
