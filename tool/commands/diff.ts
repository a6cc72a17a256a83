import type { Command } from 'commander'
import { fewAtATime } from '../../src/base/few-at-a-time.ts'
import type { FileBlocks } from '../../src/vault/copy/saves/commit/block-listing.ts'
import { vaultPosition } from '../../src/vault/history/position.ts'
import { saveNamed } from '../../src/vault/history/save-named.ts'
import { diffBlocks, projectStatus } from '../../src/vault/read-verbs.ts'
import { advise, answer, count, meanwhile, refuse, shown } from '../answers/answer.ts'
import { type Changed, changedFiles } from '../answers/changed-files.ts'
import { textDiff } from '../answers/text-diff.ts'
import { isKnown } from '../asked/is-known.ts'
import { inProjectAt, projectPaths } from '../asked/project-named.ts'
import { spelledAmong } from '../asked/spelled-as-saved.ts'

const READS_AT_ONCE = 6

type Options = { from?: string; to?: string; names?: true; blocks?: true }

export function diff(command: Command): void {
  command
    .usage('[project] [paths...] [options]')
    .argument('[words...]')
    .option('--from <save>', 'from this save; else from the one the folder is on')
    .option('--to <save>', 'to this save; else to the files as they are now')
    .option('--names', 'only which files differ')
    .option('--blocks', 'the changes one by one, with the ids that `quarn add <file> --blocks <ids>` takes')
    .addHelpText('after', '\nExample:\n  quarn diff notes.txt --from 12 --to 15')
    .action((words: string[], options: Options) =>
      inProjectAt(words, async asked => {
        const typed = projectPaths(asked, asked.rest).filter(path => path !== '.')
        if (options.blocks) return listBlocks(asked.root, typed)
        const [sides, now] = await Promise.all([
          sidesNamed(asked.root, options),
          options.to ? undefined : projectStatus(asked.root),
        ])
        if (typeof sides === 'string') return refuse(sides)
        const changed = await changedFiles(asked.root, sides.from, sides.to ?? now!)
        if (!changed.ok) return answer(changed, () => [])
        const paths = typed.map(path => spelledAmong(asked.root, path, changed.files))
        await listDiffs(asked.root, paths, sides, changed.files, options.names === true)
      }),
    )
}

/** The ids of the two saves; without `to` the files on disk are meant. */
type Sides = { from: string; to?: string }

async function sidesNamed(root: string, options: Options): Promise<Sides | string> {
  const [from, to] = await Promise.all(
    [options.from, options.to].map(named => (named ? saveNamed(root, named) : undefined)),
  )
  if (from === null || to === null) return `no such save in this project: \`quarn log\` lists them`
  const start = from ?? (await vaultPosition(root))?.revision
  return start ? { from: start, to } : 'this project has no save yet'
}

async function listDiffs(
  root: string,
  paths: string[],
  { from, to }: Sides,
  changed: Changed[],
  names: boolean,
): Promise<void> {
  const isNamed = (file: Changed, named: string) =>
    isAtOrBelow(file.path, named) || (file.from !== undefined && isAtOrBelow(file.from, named))
  for (const named of paths) {
    if (changed.some(file => isNamed(file, named)) || (await isKnown(root, named))) continue
    refuse(`${shown(named)} is not here, and no save holds it`)
    if (/^#?\d+$/.test(named)) advise('  saves go behind --from and --to: quarn diff --from 3 --to 4')
    return
  }
  const files = changed.filter(file => paths.length === 0 || paths.some(named => isNamed(file, named)))
  if (names) return answer({ ok: true, files }, () => files.map(nameLine))
  const diffs = new Map<unknown, string>()
  let shownUpTo = 0
  const listed = await fewAtATime(files, READS_AT_ONCE, async file => {
    const diff = await textDiff(root, file, from, to)
    diffs.set(file, diff)
    while (diffs.has(files[shownUpTo])) meanwhile(diffs.get(files[shownUpTo++])!.replace(/\n$/, ''))
    return { ...file, diff }
  })
  answer({ ok: true, files: listed }, () => [])
}

function nameLine({ path, change, from }: Changed): string {
  return `${change}  ${shown(path)}${from ? `  (was ${shown(from)})` : ''}`
}

function isAtOrBelow(path: string, named: string): boolean {
  return path === named || path.startsWith(`${named}/`)
}

async function listBlocks(root: string, paths: string[]): Promise<void> {
  const listed = await diffBlocks(root, paths)
  answer(listed, ({ files }) => files.flatMap(blockLines))
}

function blockLines({ path, change, blocks, staged, binary, tooDifferent }: FileBlocks): string[] {
  const isStaged = (id: string) => staged === 'all' || staged.includes(id)
  const whole = binary ? '  (binary: add it whole)' : tooDifferent ? '  (too different: add it whole)' : ''
  return [
    `${change}  ${shown(path)}${whole}`,
    ...blocks.map(({ id, newStart, oldLines, newLines }) => {
      const lines = `line ${newStart}: ${count(oldLines, 'line')} out, ${newLines} in`
      return `  ${isStaged(id) ? 'staged' : '      '}  ${id}  ${lines}`
    }),
  ]
}
