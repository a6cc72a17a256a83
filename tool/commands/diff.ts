import type { Command } from 'commander'
import { isMergeableText } from '../../src/base/mergeable-text.ts'
import { fewAtATime } from '../../src/base/pause.ts'
import { shellWord } from '../../src/base/shell-word.ts'
import { MIB } from '../../src/base/sizes.ts'
import { textOfBytes } from '../../src/base/text-of-bytes.ts'
import type { FileBlocks } from '../../src/vault/copy/saves/commit/stage-blocks.ts'
import { ERASED } from '../../src/vault/history/files-at-saves/file-at-revision.ts'
import { vaultPosition } from '../../src/vault/history/position.ts'
import { saveNamed } from '../../src/vault/history/save-named.ts'
import { diffBlocks, fileDiff, projectStatus } from '../../src/vault/read-verbs.ts'
import { tellsOfClashes } from '../../src/vault/rules/own-folders.ts'
import { isWithin } from '../../src/vault/rules/path-in-project.ts'
import { unifiedDiff } from '../../src/vault/rules/unified-diff.ts'
import { advise, answer, count, meanwhile, shown } from '../answer.ts'
import { type Changed, changedFiles } from '../changed-files.ts'
import { type Side, sidesOf, TEXT_MOST } from '../compared-files.ts'
import { isKnown, spelledAmong } from '../path-named.ts'
import { type Asked, callFor, inProjectAt, projectPaths, refuseUnfound } from '../project-named.ts'

const READS_AT_ONCE = 6
/** What so many small files hold fits into the memory. */
const READ_TOGETHER = 500

type Options = { from?: string; to?: string; names?: true; blocks?: true }

export function diff(command: Command): void {
  command
    .usage('[project] [paths...] [options]')
    .argument('[words...]')
    .option('--from <save>', 'from this save; else from the one the folder is on')
    .option('--to <save>', 'to this save; else to the files as they are now')
    .option('--names', 'only which files differ')
    .option('--blocks', 'the changes one by one, with the ids that `quarn add <file> --blocks <ids>` takes')
    .addHelpText('after', '\nExample:\n  quarn diff notes.txt --from 1 --to 2')
    .action((words: string[], options: Options) =>
      inProjectAt(words, async asked => {
        const typed = projectPaths(asked, asked.rest).filter(path => path !== '.')
        if (options.blocks) return listBlocks(asked.root, typed)
        const [sides, now] = await Promise.all([
          sidesNamed(asked.root, options),
          options.to ? undefined : projectStatus(asked.root),
        ])
        if (typeof sides === 'string') return refuseUnfound(asked, sides)
        const changed = await changedFiles(asked.root, sides.from, sides.to ?? now!)
        if (!changed.ok) return answer(changed, () => [])
        const paths = typed.map(path => spelledAmong(asked.root, path, changed.files))
        await listDiffs(asked, paths, sides, changed.files, options.names === true)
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
  asked: Asked,
  paths: string[],
  { from, to }: Sides,
  changed: Changed[],
  names: boolean,
): Promise<void> {
  const { root } = asked
  const isNamed = (file: Changed, named: string) =>
    isWithin(file.path, named) || (file.from !== undefined && isWithin(file.from, named))
  for (const named of paths) {
    if (changed.some(file => isNamed(file, named)) || (await isKnown(root, named))) continue
    await refuseUnfound(asked, `${shown(named)} is not here, and no save holds it`)
    return adviseSides(asked)
  }
  const files = changed.filter(file =>
    paths.length === 0 ? !tellsOfClashes(file.path) : paths.some(named => isNamed(file, named)),
  )
  if (names) return answer({ ok: true, files }, () => files.map(nameLine))
  const diffs = new Map<unknown, string>()
  let shownUpTo = 0
  const listed: (Changed & { diff: string })[] = []
  for (let at = 0; at < files.length; at += READ_TOGETHER) {
    const some = files.slice(at, at + READ_TOGETHER)
    const sides = await sidesOf(root, some, from, to)
    listed.push(
      ...(await fewAtATime(some, READS_AT_ONCE, async file => {
        const diff = await textDiff(root, file, await sides(file), from, to)
        diffs.set(file, diff)
        while (diffs.has(files[shownUpTo])) meanwhile(diffs.get(files[shownUpTo++])!.replace(/\n$/, ''))
        return { ...file, diff }
      })),
    )
  }
  answer({ ok: true, files: listed }, () => [])
}

/** Saves and branches in the place of the paths, as other tools have them. */
async function adviseSides(asked: Asked): Promise<void> {
  const [from = '', to, ...more] = asked.rest
  const saves = await Promise.all([from, to].map(named => named === undefined || saveNamed(asked.root, named)))
  if (more.length > 0 || saves.includes(null)) return
  const words = [from, ...(to === undefined ? [] : ['--to', to])].map(word => shellWord(word))
  advise(`  saves and branches go behind --from and --to: ${callFor(asked, 'diff', '--from', ...words)}`)
}

function nameLine({ path, change, from }: Changed): string {
  return `${change}  ${shown(path)}${from ? `  (was ${shown(from)})` : ''}`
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

/** What changed in a file from one save to another, or to the file on disk, as other programs take it for a patch. */
async function textDiff(
  root: string,
  file: Changed,
  [before, after]: [Side, Side],
  from: string,
  to: string | undefined,
): Promise<string> {
  const { path, change } = file
  const was = file.from ?? path
  const names = { from: `a/${shown(was)}`, to: `b/${shown(path)}` }
  const header = [`diff --git ${names.from} ${names.to}`]
  if (file.from) header.push(`rename from ${shown(was)}`, `rename to ${shown(path)}`)
  if (change === 'A') {
    header.push(`new file mode ${after.mode}`)
    names.from = '/dev/null'
  }
  if (change === 'D') {
    header.push(`deleted file mode ${before.mode}`)
    names.to = '/dev/null'
  }
  const isSame = !!before.bytes && !!after.bytes?.equals(before.bytes)
  const mayDiffer = before.mode !== after.mode || (isSame && change === 'M')
  const modes = mayDiffer && change !== 'A' && change !== 'D' ? await modeLines(root, path, from, to) : ''
  const above = `${header.join('\n')}\n${modes}`
  if (before.isErased || after.isErased) return `${above}${shown(path)}: ${ERASED}`
  // Only its header tells of a file that was moved as it was, or that came or went empty.
  if (isSame) return above
  if (!before.bytes || !after.bytes) return `${above}${shown(path)}: too large to show line by line`
  const [one, other] = [textIn(before.bytes), textIn(after.bytes)]
  if (one === undefined || other === undefined)
    return `${above}${shown(path)}: not a text, and ${WORDS[change] ?? 'changed'}`
  if (one === other) return `${above}${shown(path)}: the same text, with its letters stored in another way`
  const made = await unifiedDiff(one, other, names)
  return (
    above + (made ? made.text : `${shown(path)}: too much of it changed, or too far apart, to show it line by line`)
  )
}

/** Nothing for what is no text. That of older encodings is shown, though nothing merges it. */
function textIn(bytes: Buffer): string | undefined {
  if (isMergeableText(bytes, TEXT_MOST)) return bytes.toString()
  // Two bytes for a letter begin with a mark, and have zeros as what is no text.
  const isWide = /^(?:fffe|feff)/.test(bytes.toString('hex', 0, 2))
  const text = bytes.length > OLDER_MOST || (bytes.includes(0) && !isWide) ? '\0' : textOfBytes(bytes)
  return /[\0-\x08\x0e-\x1a]/.test(text) ? undefined : text
}

const OLDER_MOST = 64 * MIB

/** Whether a file became a program, or is one no more. The engine alone knows, as some disks mark every file. */
async function modeLines(root: string, path: string, from: string, to: string | undefined): Promise<string> {
  const made = await fileDiff(root, path, from, to)
  return (made.ok && made.diff.match(/^old mode \d+\nnew mode \d+\n/m)?.[0]) || ''
}

const WORDS: Record<string, string> = { A: 'new', D: 'deleted' }
