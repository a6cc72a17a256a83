import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import type { ResolveChoice } from '../../src/vault/copy/clashes/resolve-conflict.ts'
import {
  abortMerge,
  resolveConflict,
  resolveThree,
  settleChoiceOf,
  settleSuperposition,
  waitingMerge,
} from '../../src/vault/index.ts'
import { filledTest } from '../../src/vault/projects/project-links.ts'
import { adviseOn, answer, count, refuse, refuseCall, shown } from '../answer.ts'
import { unsavableWords } from '../left-out-words.ts'
import { type Asked, cutAtVerb, inProject, onlyProject, projectFor, projectPaths } from '../project-named.ts'
import { noteSettledHere } from '../telling-of-clashes.ts'

const CHOICES = ['mine', 'theirs', 'both', 'file', 'kept', 'other', 'abort', 'three']

type Options = { projectRelative?: true; by?: string; onto?: string; yes?: true }

export function resolve(command: Command): void {
  command
    .usage(`[project] <choice> [paths...] [options]`)
    .argument('[words...]')
    .option('--project-relative', "the paths are the project's own, not this folder's")
    .option('--by <name>', 'whose version is meant, when there are several')
    .option('--onto <path>', 'where the file lies now, when it was moved since')
    .option('-y, --yes', 'also when it drops what was saved later')
    .addHelpText(
      'after',
      `
What becomes of a file that two people changed, or of a merge that waits:
  mine, theirs   one side's version
  both           both, as two files
  file           the file as it is now: you have put them together
  kept, other    the version that everybody sees at the path, or the one set aside
  three          first lay both versions and their origin beside the file
  abort          undo the merge that waits

What settles a file is saved, and sent at once when the project is in the cloud.

Example:
  quarn resolve plans mine --project-relative notes.txt`,
    )
    .action((words: string[], options: Options) => {
      const { place, verb: choice, rest: paths } = cutAtVerb(words, CHOICES)
      // People give the two the other way round, too.
      const isTurned =
        paths.length === 0 && place.length > 0 && typeof onlyProject(place) === 'string' && existsSync(place[0]!)
      if (!choice || isTurned) {
        return refuseCall(`${CHOICES.slice(0, -2).join(', ')} or abort? As in: quarn resolve ${exampleFor(words)}`)
      }
      return inProject(place, async asked => {
        const named = options.projectRelative ? { ...asked, named: true } : asked
        await end(asked, choice, projectPaths(named, paths), options)
      })
    })
}

/** The words with their choice in its place: behind the project, before the paths. */
function exampleFor(typed: string[]): string {
  if (typed.length === 0) return 'mine notes.txt'
  const choice = typed.find(word => CHOICES.includes(word)) ?? 'mine'
  const words = typed.filter(word => word !== choice)
  const asked = projectFor(words, process.cwd(), true)
  const isNamed = typeof asked !== 'string' && asked.named
  return [...(isNamed ? [asked.project.name, choice, ...asked.rest] : [choice, ...words])]
    .map(word => shellWord(word))
    .join(' ')
}

async function end(asked: Asked, choice: string, paths: string[], { by, onto, yes }: Options): Promise<void> {
  const { root, project } = asked
  if (choice === 'abort') return answer(await abortMerge(root), () => 'the merge is undone')
  if (choice === 'three') return layBeside(root, project.name, paths, by)
  if (['mine', 'theirs', 'file'].includes(choice) && (await waitingMerge(root))) {
    const whole = `quarn resolve ${shellWord(project.name)} ${choice}`
    if (paths.length > 0) return refuse(`a merge is waiting, and ends for all its files at once: \`${whole}\``)
    return answer(await resolveConflict(root, choice as ResolveChoice), () => 'the merge is finished')
  }
  const settled = await settleSuperposition(root, paths, settleChoiceOf(choice)!, {
    by,
    onto,
    ...(yes && { confirm: true }),
  })
  if (settled.ok) noteSettledHere(settled.settled)
  const filled = settled.ok ? await filledAmong(root, settled.settled) : []
  answer(settled, ({ settled: done, open, pushed }) => [
    `settled ${done.map(shown).join(', ')}${pushed && filled.length === 0 ? ', and sent' : ''}`,
    unsavableWords(filled.map(path => ({ path, why: 'filled' }))),
    open > 0 ? `${count(open, 'file')} still in two versions` : undefined,
  ])
  adviseOn(settled, asked)
}

/** The files in folders that another project fills: their text lies on this disk alone, though their clash is settled for all. */
async function filledAmong(root: string, paths: string[]): Promise<string[]> {
  const isFilled = await filledTest(root)
  return paths.filter(path => isFilled(path) && existsSync(join(root, path)))
}

async function layBeside(root: string, name: string, paths: string[], maker?: string): Promise<void> {
  const [path, ...more] = paths
  if (!path) return refuseCall('which file?')
  if (more.length > 0) return refuseCall('one file at a time: each is put together by hand')
  const view = await resolveThree(root, path, { maker })
  const settle = `\`quarn resolve ${shellWord(name)} file ${shellWord(path)}\` settles it so`
  answer(view, ({ sides, merged, conflicts }) => [
    // Whose they are differs: one's own may be the one set aside.
    sides.branch
      ? `the version that everybody sees: ${shown(sides.branch)}`
      : 'the version that everybody sees is no file',
    sides.other ? `the one set aside: ${shown(sides.other)}` : 'the one set aside is no file',
    sides.base ? `both come from: ${shown(sides.base)}` : undefined,
    merged && !conflicts ? `${shown(path)} holds what both changed: ${settle}` : undefined,
    merged && conflicts
      ? `${shown(path)} holds both, with ${count(conflicts, 'place')} to decide; then ${settle}`
      : undefined,
  ])
}
