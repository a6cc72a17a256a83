import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import type { Command } from 'commander'
import { neverShareVerdict, SHARED_NO_MORE } from '../../src/vault/copy/saves/commit/never-share-verdict.ts'
import { type PickChoice, stagePick } from '../../src/vault/copy/saves/commit/stage-blocks.ts'
import { stagePaths, unstagePaths } from '../../src/vault/copy/saves/commit/staging-list.ts'
import { inRoot } from '../../src/vault/history/file-in-copy.ts'
import { type Answer, advise, answer, count, refuseCall, shown } from '../answer.ts'
import { type Asked, inProjectAt, projectPaths } from '../project-named.ts'

type Options = { lines?: string; blocks?: string[] }

export function add(command: Command): void {
  stageCommand(command, async (asked, paths, choice) => {
    if (choice) return pick(asked.root, paths, choice, false)
    const staged = await stagePaths(asked.root, paths)
    answer(knownOnly(staged), done => `${count(done.staged, 'file')} more in the next save`)
    if (staged.ok) advise(await whyUnchanged(asked.root, staged.unknown))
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
    answer(knownOnly(unstaged), done => `${count(done.unstaged, 'file')} taken off the next save`)
    if (unstaged.ok) advise(await whyUnchanged(asked.root, unstaged.unknown))
  })
  command.addHelpText('after', '\nExample:\n  quarn unstage .    the next save takes every change again')
}

function stageCommand(
  command: Command,
  work: (asked: Asked, paths: string[], choice?: PickChoice) => Promise<void>,
): void {
  command
    .usage('[project] <paths...> [options]')
    .argument('[words...]')
    .option('--lines <ranges>', 'only the changes in these lines of the file, as in 10-40,88-95')
    .option('--blocks <ids...>', 'only these change blocks, as `quarn diff --blocks` names them')
    .action((words: string[], { lines, blocks }: Options) =>
      inProjectAt(words, async asked => {
        const paths = projectPaths(asked, asked.rest)
        if (paths.length === 0) refuseCall('which files? name them, or . for all')
        else await work(asked, paths, lines ? { lines } : blocks)
      }),
    )
}

async function pick(root: string, paths: string[], choice: PickChoice, unstage: boolean): Promise<void> {
  const picked = await stagePick(root, Object.fromEntries(paths.map(path => [path, choice])), { unstage })
  const [refused] = picked.refused
  if (picked.ok && picked.staged.length === 0 && refused) {
    answer({ ...picked, ok: false as const, error: `${shown(refused.path)}: ${refused.why}` }, () => [])
    return
  }
  answer(picked, ({ staged }) =>
    staged.map(({ path, blocks }) => `${shown(path)}: ${blocks === 'all' ? 'all of it' : count(blocks, 'change')}`),
  )
  advise(picked.refused.map(({ path, why }) => `${shown(path)}: ${why}`))
}

type Taken = Answer & { unknown?: string[]; staged?: number; unstaged?: number }

/** Paths without a change were mistyped, mostly: the command failed, although it took the others. */
function knownOnly<A extends Taken>(given: A): A | (A & { ok: false; error: string }) {
  const { ok, unknown = [] } = given
  if (!ok || unknown.length === 0) return given
  const others = (given.staged ?? given.unstaged ?? 0) > 0 ? ' (the others are taken)' : ''
  return { ...given, ok: false, error: `not changed: ${unknown.map(shown).join(', ')}${others}` }
}

const EXPLAINED = 3

/** Names without a change pass for saved ones: these are mistyped, or files that no save takes. */
export async function whyUnchanged(root: string, unknown: readonly string[] = []): Promise<string[]> {
  const nowhere = unknown.filter(path => !existsSync(resolve(root, path)))
  const here = unknown.filter(path => !nowhere.includes(path)).slice(0, EXPLAINED)
  const secrets: string[] = []
  for (const path of here) {
    const verdict = await neverShareVerdict(root, inRoot(root, resolve(root, path)))
    if (verdict.neverShared || verdict.words === SHARED_NO_MORE) secrets.push(`  ${shown(path)} is ${verdict.words}`)
  }
  return [...(nowhere.length > 0 ? [`  nothing here is named ${nowhere.map(shown).join(', ')}`] : []), ...secrets]
}
