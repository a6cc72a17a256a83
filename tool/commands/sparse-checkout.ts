/*
 * Shows and changes which part of a project lies in this copy. One call takes one of four ways,
 * tried in this order: the verb `add` fetches single paths, `--prune` lists or deletes what the
 * list leaves out, a call without a change prints the present rules, and the rest goes to the
 * vault as a new set of rules. Each way has its own function that turns the vault's result into
 * lines, and those that name left-out files shorten long lists in the same manner.
 */
import { type Command, Option } from 'commander'
import { fmtSize } from '../../src/base/sizes.ts'
import { firstFew } from '../../src/base/texts.ts'
import type { SparseAnswer } from '../../src/vault/copy/view/sparse-set.ts'
import type { ViewRules } from '../../src/vault/history/view-rules-file.ts'
import { getPaths, pruneOutOfView, setAsideWords, sparseSet, viewRulesOf } from '../../src/vault/index.ts'
import { advise, adviseOn, answer, refuse, shown } from '../answer.ts'
import { listOption } from '../option-values.ts'
import { type Asked, cutAtVerb, inProject, projectPaths } from '../project-named.ts'

type Mode = 'keep' | 'exclude' | 'whole'
type Options = {
  mode?: Mode
  set?: string[]
  add?: string[]
  remove?: string[]
  force?: true
  prune?: true
  yes?: true
}

/**
 * The verb `add` and the option `--add` differ: the verb fetches paths through `bring`, while the
 * option changes the list through `sparseSet`.
 */
export function sparseCheckout(command: Command): void {
  command
    .usage('[project] [add <paths...>] [options]')
    .argument('[words...]')
    .addOption(
      new Option('--mode <mode>', 'keep: only what the list names; exclude: all but that; whole: everything').choices([
        'keep',
        'exclude',
        'whole',
      ]),
    )
    .option('--set <a,b>', 'the whole new list', listOption)
    .option('--add <a,b>', 'put these on the list', listOption)
    .option('--remove <a,b>', 'take these off the list', listOption)
    .option('--force', 'also in place of rules that someone wrote by hand')
    .addOption(
      // What lies outside a new list is told first, and looked at before any of it goes.
      new Option('--prune', 'what lies here though the list leaves it out; with --yes it is deleted').conflicts([
        'mode',
        'set',
        'add',
        'remove',
      ]),
    )
    .option('-y, --yes', 'also more than the download limit')
    .addHelpText('after', '\nExample:\n  quarn sparse-checkout plans --mode keep --set notes,drawings')
    .action((words: string[], options: Options) => {
      const { place, verb, rest: paths } = cutAtVerb(words, ['add'])
      return inProject(place, async asked => {
        const { root } = asked
        // The verb is looked at first, so of the options only `--yes` has a say here; a `--mode`
        // beside it is not read.
        if (verb) return bring(asked, projectPaths(asked, paths), options.yes)
        if (options.prune) return prune(root, options.yes)
        const { mode, set, add, remove, force, yes } = options
        // Only the four options that change the list count, so `--force` or `--yes` alone still
        // just prints the rules. An empty array is truthy, so an emptied `--set` counts as a
        // change.
        if (!mode && !set && !add && !remove) return answer(viewRulesOf(root), viewLines)
        const changed = await sparseSet(root, { mode, set, add, remove, force: force === true, yes: yes === true })
        answer(changed, changedLines)
        adviseOn(changed, asked)
      })
    })
}

async function bring(asked: Asked, paths: string[], yes?: true): Promise<void> {
  const got = await getPaths(asked.root, paths, yes)
  // The note becomes a refusal only when each path that was asked for is missing. With `a` and `b`
  // asked for and only `b` missing, the answer goes out first and the note follows as advice.
  if (got.ok && got.note && paths.every(path => got.missing.includes(path))) return refuse(got.note)
  answer(got, ({ fetched }) => (fetched.length > 0 ? `here now: ${fetched.map(shown).join(', ')}` : 'nothing new came'))
  if (got.ok) advise(got.note)
  adviseOn(got, asked)
}

async function prune(root: string, yes?: true): Promise<void> {
  const pruned = await pruneOutOfView(root, yes)
  // One answer serves both the preview and the deletion; `deleted` from the vault tells which it
  // was, and not the `yes` that was passed in.
  answer(pruned, ({ entries, bytes, deleted, failed, unsaved }) => {
    if (entries.length === 0 && unsaved.length === 0) return 'nothing lies here that the list leaves out'
    const all = entries.map(({ name }) => {
      // A folder that holds unsaved files goes only in part. With `notes/a.md` unsaved, the entry
      // `notes` reads as the rest of `notes`. The slash in the test keeps `notes2/a.md` from
      // counting for `notes`.
      const isPart = unsaved.some(path => path.startsWith(`${name}/`))
      return `${isPart ? 'the rest of ' : ''}${shown(name)}`
    })
    // Before a deletion every name is printed, since this is the list a person says `--yes` to.
    // Afterwards the first few will do.
    const names = deleted ? firstFew(all, SOME) : all.join(', ')
    return [
      unsaved.length > 0 ? `${UNSAVED}: ${firstOf(unsaved)}` : undefined,
      all.length > 0 ? `${deleted ? 'deleted' : '--yes deletes'} ${names} (${fmtSize(bytes)})` : undefined,
      failed.length > 0 ? `could not be deleted: ${failed.map(shown).join(', ')}` : undefined,
    ]
  })
}

/** Also of a file in two versions: where the other one is shown, the save has that elsewhere. */
const UNSAVED = 'no save has this there, so it stays here'

const SOME = 5

function firstOf(paths: string[]): string {
  return firstFew(paths.map(shown), SOME)
}

function viewLines({ mode, entries }: ViewRules): string[] {
  if (mode === 'whole') return ['this copy takes in the whole project']
  // Takes the root slash off a rule, with the `!` before it: `!/drawings/` is shown as
  // `drawings/`. A line with no such slash at its start stays as it is.
  const linesOf = (inView: boolean) =>
    entries.filter(entry => entry.inView === inView).map(({ line }) => `  ${shown(line.replace(/^!?\//, ''))}`)
  // What counts as an exception turns with the mode. Under `keep` the main list is what is in view
  // and the exceptions are out of it; under `exclude` it is the other way round. Each entry thus
  // lands in exactly one of the two lists.
  const exceptions = linesOf(mode === 'exclude')
  return [
    mode === 'keep' ? 'this copy keeps only:' : 'this copy keeps all but:',
    ...linesOf(mode === 'keep'),
    ...(exceptions.length > 0 ? [mode === 'keep' ? 'and of these not:' : 'and of these it does keep:'] : []),
    ...exceptions,
  ]
}

/**
 * Takes only the successful form of the answer, so the fields need no check for a failure. A part
 * with nothing to tell is left undefined or falsy and keeps its place in the array.
 */
function changedLines(done: Extract<SparseAnswer, { ok: true }>): (string | undefined)[] {
  const { mode, paths, unmatched, stillOnDisk, unsavedLeaving = [], setAside, note } = done
  const kept = paths.map(shown).join(', ')
  return [
    mode === 'whole'
      ? 'this copy takes in the whole project'
      : `this copy keeps ${mode === 'keep' ? 'only' : 'all but'} ${kept}`,
    // What it leaves out lies nowhere here.
    mode === 'keep' && unmatched.length > 0 ? `not in the project: ${unmatched.map(shown).join(', ')}` : undefined,
    unsavedLeaving.length > 0 ? `${UNSAVED}: ${unsavedLeaving.map(shown).join(', ')}` : undefined,
    stillOnDisk.length > 0 ? `still here: ${firstOf(stillOnDisk)} (--prune deletes what a save holds)` : undefined,
    setAside && setAsideWords(setAside),
    note,
  ]
}
