import type { Command } from 'commander'
import { fewAtATime } from '../../src/base/few-at-a-time.ts'
import { diffBlocks, type FileBlocks } from '../../src/vault/copy/saving/block-listing.ts'
import { vaultPosition } from '../../src/vault/history/position.ts'
import { projectStatus } from '../../src/vault/history/project-status.ts'
import { saveSignature } from '../../src/vault/history/save-signature.ts'
import { versionDiff } from '../../src/vault/history/version-diff.ts'
import { answer, count, meanwhile, refuse, shown } from '../answer.ts'
import { inProjectAt, projectPaths } from '../project-named.ts'
import { textDiff } from '../text-diff.ts'

const READS_AT_ONCE = 6

type Options = { from?: string; to?: string; names?: true; blocks?: true }

export function diff(command: Command): void {
  command
    .usage('[project] [paths...] [options]')
    .argument('[words...]')
    .option('--from <save>', 'from this save; else from the one the folder is on')
    .option('--to <save>', 'to this save; else to the files as they are now')
    .option('--names', 'only which files differ')
    .option('--blocks', 'the changes one by one, with the names that `quarn add --blocks` takes')
    .addHelpText('after', '\nExample:\n  quarn diff notes.txt --from 12 --to 15')
    .action((words: string[], options: Options) =>
      inProjectAt(words, async asked => {
        const paths = projectPaths(asked, asked.rest).filter(path => path !== '.')
        if (options.blocks) return listBlocks(asked.root, paths)
        const sides = await sidesNamed(asked.root, options)
        if (typeof sides === 'string') refuse(sides)
        else await listDiffs(asked.root, paths, sides, options.names === true)
      }),
    )
}

/** The ids of the two saves; without `to` the files on disk are meant. */
type Sides = { from: string; to?: string }

async function sidesNamed(root: string, options: Options): Promise<Sides | string> {
  const [from, to] = await Promise.all(
    [options.from, options.to].map(named => (named ? saveId(root, named) : undefined)),
  )
  if (from === null || to === null) return `no such save in this project: \`quarn log\` lists them`
  const start = from ?? (await vaultPosition(root))?.revision
  return start ? { from: start, to } : 'this project has no save yet'
}

function saveId(root: string, named: string): Promise<string | null> {
  return saveSignature(root, named.replace(/^#/, ''))
}

async function listDiffs(root: string, paths: string[], sides: Sides, names: boolean): Promise<void> {
  const changed = await changedFiles(root, sides)
  if (!changed.ok) return answer(changed, () => [])
  const files = changed.files.filter(({ path }) => paths.length === 0 || paths.some(named => isAtOrBelow(path, named)))
  if (names) return answer({ ok: true, files }, () => files.map(({ path, change }) => `${change}  ${shown(path)}`))
  const diffs = new Map<unknown, string>()
  let shownUpTo = 0
  const listed = await fewAtATime(files, READS_AT_ONCE, async file => {
    const diff = await textDiff(root, file.path, sides.from, sides.to)
    diffs.set(file, diff)
    while (diffs.has(files[shownUpTo])) meanwhile(diffs.get(files[shownUpTo++])!.trimEnd())
    return { ...file, diff }
  })
  answer({ ok: true, files: listed }, () => [])
}

type Changed = { ok: true; files: { path: string; change: string }[] } | { ok: false; error: string }

async function changedFiles(root: string, { from, to }: Sides): Promise<Changed> {
  const here = (await vaultPosition(root))?.revision ?? from
  const end = to ?? here
  const between = from === end ? { ok: true as const, files: [] } : await versionDiff(root, from, end)
  if (!between.ok) return between
  const files = new Map<string, string>(between.files.map(({ path, change }) => [path, change]))
  if (!to) {
    const status = await projectStatus(root)
    if (!status.ok) return status
    for (const { rel, change } of status.files) files.set(rel, change)
  }
  return { ok: true, files: [...files].map(([path, change]) => ({ path, change })) }
}

function isAtOrBelow(path: string, named: string): boolean {
  return path === named || path.startsWith(`${named}/`)
}

async function listBlocks(root: string, paths: string[]): Promise<void> {
  const listed = await diffBlocks(root, paths)
  answer(listed, ({ files }) => files.flatMap(blockLines))
}

function blockLines({ path, change, blocks, staged }: FileBlocks): string[] {
  const isStaged = (id: string) => staged === 'all' || staged.includes(id)
  return [
    `${change}  ${shown(path)}`,
    ...blocks.map(({ id, newStart, oldLines, newLines }) => {
      const lines = `line ${newStart}: ${count(oldLines, 'line')} out, ${newLines} in`
      return `  ${isStaged(id) ? 'staged' : '      '}  ${id}  ${lines}`
    }),
  ]
}
