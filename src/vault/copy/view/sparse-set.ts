import { viewRulesOf } from '../../history/view-rules-file.ts'
import {
  editedViewLines,
  literalViewPath,
  normalViewPath,
  type ViewMode,
  type ViewRules,
  viewLinesFor,
  viewLinesForEntries,
} from '../../rules/view-lines.ts'
import { kindsHere, pathKinds } from '../files/file-hashes.ts'
import { changeViewNow, viewInTurn } from './change-view.ts'
import { viewDrift, viewUnmatched } from './view-drift.ts'
import type { ViewChange, ViewRefused } from './widen-view.ts'

export type SparseOptions = {
  mode?: ViewMode | undefined
  /** The whole list, each entry saying whether it is in view. */
  entries?: { path: string; inView: boolean }[] | undefined
  /** A whole new list. */
  set?: string[] | undefined
  add?: string[] | undefined
  remove?: string[] | undefined
  /** Replaces rules that someone wrote by hand. */
  force?: boolean
  yes?: boolean
}

export type SparseAnswer =
  | (Omit<Extract<ViewChange, { ok: true }>, 'leftoversUnchecked'> & {
      mode: ViewMode
      /** The view as it reads afterwards. */
      paths: string[]
      rules: string[]
      /** Paths that the view names and that do not exist. */
      unmatched: string[]
      allKeepsUnmatched: boolean
      stillOnDisk: string[]
    })
  | ViewRefused

/** Replaces or edits a copy's view as a list. */
export function sparseSet(root: string, options: SparseOptions): Promise<SparseAnswer> {
  return viewInTurn(root, () => sparseSetNow(root, options))
}

async function sparseSetNow(root: string, options: SparseOptions): Promise<SparseAnswer> {
  const view = viewRulesOf(root)
  if (!view.ok) return { ok: false, error: view.error ?? 'could not read the view' }
  const { mode, set, add, remove, entries } = options
  if (!set && !add && !remove && !entries && !mode)
    return refused('usage', 'say what changes: a mode, a list, or the paths to add or remove')
  if (mode !== undefined && !['keep', 'exclude', 'whole'].includes(mode))
    return refused(
      'usage',
      `a copy keeps only what its list names (keep), all but that (exclude) or the whole project, not "${mode}"`,
    )
  if (mode === 'whole') {
    if (set || add || remove || entries?.length)
      return refused('usage', 'whole takes in everything, so there is no list to edit alongside it')
    const change = await changeViewNow(root, [], { yes: options.yes === true })
    if (!change.ok) return change
    const nothing = { paths: [], rules: [], unmatched: [], stillOnDisk: [], allKeepsUnmatched: false }
    return { ...told(change), ...nothing, mode }
  }
  const list = listMode(view, options)
  if (typeof list !== 'string') return list
  const lines = await newLines(root, view, list, options)
  if (!lines.ok) return lines
  const change = await changeViewNow(root, lines.lines, { yes: options.yes === true })
  if (!change.ok) return change
  const now = viewRulesOf(root)
  const { unmatched, allKeepsUnmatched } = viewUnmatched(root)
  return {
    ...told(change),
    mode: now.mode === 'whole' ? 'whole' : list,
    paths: now.paths,
    rules: now.rules,
    unmatched,
    allKeepsUnmatched,
    stillOnDisk: viewDrift(root).stillOnDisk,
  }
}

/** Which list the change is about, or why that is not clear enough to change anything. */
function listMode(view: ViewRules, { mode, set, entries, force }: SparseOptions): 'keep' | 'exclude' | ViewRefused {
  const isWhole = Boolean(set || entries)
  if (isWhole && !mode)
    return refused(
      'mode_needed',
      'a new list replaces the whole one, so say which list it is: --mode keep --set "..." takes in ONLY those, --mode exclude --set "..." takes in everything but those',
    )
  const list = mode ?? view.mode
  if (list === 'whole')
    return refused(
      'mode_needed',
      'this copy takes in the whole project, so --add has no list to join. Say which you mean: --mode keep --set "notes" or --mode exclude --set "notes"',
    )
  if (!isWhole && list !== view.mode) {
    const now = { keep: 'is currently keep-only', exclude: 'is currently exclude-these', whole: 'takes in everything' }
    const hint = `means saying the whole list: --mode ${list} --set "..."`
    return refused('mode_needed', `this copy ${now[view.mode]}. Turning it into ${list} ${hint}`)
  }
  if ((isWhole || mode) && !view.faithful && !force) return refused('hand_written', handWrittenWords(view))
  return list
}

async function newLines(
  root: string,
  view: ViewRules,
  mode: 'keep' | 'exclude',
  { entries, set, add, remove }: SparseOptions,
): Promise<{ ok: true; lines: string[] } | ViewRefused> {
  const named = (entries?.map(entry => entry.path) ?? set ?? add ?? []).map(path => normalViewPath(path.trim()))
  const known = await namesKnown(root, view, named)
  const withKind = <T extends { path: string }>(item: T): T & { dir?: boolean } => ({
    ...item,
    ...known.get(normalViewPath(item.path.trim())),
  })
  if (entries) return { ok: true, lines: viewLinesForEntries(mode, entries.map(withKind)) }
  if (set)
    return {
      ok: true,
      lines: viewLinesFor(
        mode,
        set.map(path => withKind({ path })),
      ),
    }
  const adding = add?.map(path => withKind({ path }).path)
  const removing = remove?.flatMap(path => [path, literalViewPath(path)])
  const folders = new Map([...known.values()].map(({ path, dir }) => [path, dir]))
  const edited = editedViewLines(view, { add: adding, remove: removing }, folders)
  return edited.ok ? edited : { ok: false, error: edited.error || 'could not write the view' }
}

/**
 * How to write the names, and which of them are folders: the copy's save knows, else this disk, else the rule that names them already.
 * A name that the save holds is no pattern, whatever characters it has.
 */
async function namesKnown(
  root: string,
  view: ViewRules,
  names: string[],
): Promise<Map<string, { path: string; dir: boolean }>> {
  const listed = new Map(view.entries.map(({ path, line }) => [path, { path, dir: line.endsWith('/') }]))
  const known = new Map([...listed].filter(([name]) => names.includes(name)))
  const inside = names.filter(name => name !== '' && !name.split('/').includes('..'))
  const isPattern = (name: string) => /[*?[{]/.test(name)
  const plain = inside.filter(name => !isPattern(name))
  for (const [name, dir] of kindsHere(root, plain)) known.set(name, { path: literalViewPath(name), dir })
  // Asked apart: an engine may refuse a question about a path that it does not know.
  for (const asked of [plain, inside.filter(isPattern)])
    for (const [name, dir] of (await pathKinds(root, asked)) ?? [])
      known.set(name, { path: literalViewPath(name), dir })
  return known
}

function handWrittenWords(view: ViewRules): string {
  return [
    'this copy has rules someone wrote by hand that say more than a list can:',
    ...view.rules.filter(line => !line.trim().startsWith('#')).map(line => `    ${line.trim()}`),
    '  Replacing them would change what they mean. Keep managing them by hand in .quarn/view, or add and remove',
    '  paths, which only touch the ones named. To replace the file anyway: --force',
  ].join('\n')
}

function told({ leftoversUnchecked: _, ...change }: Extract<ViewChange, { ok: true }>) {
  return change
}

function refused(code: string, error: string): ViewRefused {
  return { ok: false, code, error }
}
