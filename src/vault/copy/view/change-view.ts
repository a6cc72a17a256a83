import { pathKey } from '../../../install/path-key.ts'
import { kelm } from '../../engine/kelm.ts'
import { DONE, STOPPED_BY_FILES } from '../../engine/output/sync-output.ts'
import { withPathList } from '../../engine/path-args.ts'
import { readPositionNow, UNREAD_POSITION } from '../../history/position.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { isView, setViewRules, viewRulesOf } from '../../history/view-rules-file.ts'
import { cleanViewRules, explicitRule, literalViewPath, rulePathsOf, viewMeaning } from '../../rules/view-lines.ts'
import { compileView, inViewUnder } from '../../rules/view-matcher.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { recordNarrowed } from './narrowed.ts'
import {
  BOTH_WAYS_WORDS,
  CHANGED_MEANWHILE,
  intersectionRules,
  type ViewJudgement,
  viewChangeByKelm,
  viewChangeOf,
  viewSyncDry,
  viewSyncRefusal,
} from './view-judgement.ts'
import { stillWorking, type ViewChange, type ViewRefused, widenView } from './widen-view.ts'

/** Changes what a copy takes in. An empty list takes in the whole project; `yes` passes the download limit. */
export function changeView(root: string, lines: string[], options: { yes?: boolean } = {}): Promise<ViewChange> {
  return viewInTurn(root, () => changeViewNow(root, lines, options))
}

/** The same for a caller that has its turn and worked the lines out in it. */
export async function changeViewNow(root: string, lines: string[], options: { yes?: boolean }): Promise<ViewChange> {
  const view = viewRulesOf(root)
  if (!view.ok) return { ok: false, error: view.error ?? 'could not read the view' }
  const clean = cleanViewRules(lines)
  if (!clean.ok) return clean
  const rules = clean.cleaned
  const [before, after] = [viewMeaning(view.rules), viewMeaning(rules)]
  if (before.join('\n') === after.join('\n')) return rewrite(root, rules)
  const isPlain = [...before, ...after].every(explicitRule)
  const judgement = isPlain ? judgeLocally(before, after) : await viewChangeByKelm(root, rules)
  if ('error' in judgement) return { ok: false, ...judgement }
  if (!judgement.widens) return narrowOrWiden(root, before, rules, options)
  if (!judgement.narrows) return widenView(root, before, rules, options)
  const between = isPlain ? intersectionRules(before, after) : undefined
  if (!between) return { ok: false, code: 'both_ways', error: BOTH_WAYS_WORDS }
  return changeBothWays(root, before, between, rules, options)
}

async function rewrite(root: string, rules: string[]): Promise<ViewChange> {
  const written = await holdingCopy(root, async () => setViewRules(root, rules))
  if (!written) return stillWorking(root)
  return written.ok ? { ok: true, widened: false } : { ok: false, error: written.error || 'could not write the view' }
}

function judgeLocally(before: string[], after: string[]): ViewJudgement {
  if (process.env.VELLORAN_TEST_VIEW_JUDGE === 'narrows') return { widens: false, narrows: true }
  return viewChangeOf(before, after)
}

/** First leaves out what goes, so that the copy holds what both views keep, then takes in what comes. */
async function changeBothWays(
  root: string,
  before: string[],
  between: string[],
  rules: string[],
  options: { yes?: boolean },
): Promise<ViewChange> {
  const narrowed = await narrowOrWiden(root, before, between, options)
  if (!narrowed.ok) return narrowed
  const widened = await widenView(root, viewMeaning(between), rules, options)
  if (!widened.ok) return { ...widened, error: halfWayWords(widened.error, before, viewMeaning(rules)) }
  const { unsavedLeaving } = narrowed
  return { ...widened, widened: null, unsavedLeaving }
}

/** The view stands between the two: says what left it and what is still to come. */
function halfWayWords(error: string, before: string[], after: string[]): string {
  const [from, to] = [compileView(before), compileView(after)]
  const paths = [...new Set(rulePathsOf([...before, ...after]).map(rule => rule.path))]
  const left = paths.filter(path => inViewUnder(from, path, true) && !inViewUnder(to, path, true)).slice(0, 5)
  const coming = paths.filter(path => inViewUnder(to, path, true) && !inViewUnder(from, path, true)).slice(0, 5)
  const gone =
    left.length > 0
      ? `${left.join(', ')} left its view (still on disk)`
      : 'what the new rules leave out has left its view'
  const missing = coming.length > 0 ? coming.join(', ') : 'what they take in'
  return `${error || 'the rest could not be taken in'}. Meanwhile this copy keeps only what both views keep: ${gone}, and ${missing} ${coming.length === 1 ? 'is' : 'are'} not here yet: ask again to take in the rest`
}

const ROUNDS = 3

/** Narrows the view when the engine confirms that the change leaves things out only, else widens it. */
async function narrowOrWiden(
  root: string,
  oldMeaning: string[],
  lines: string[],
  options: { yes?: boolean },
): Promise<ViewChange> {
  const said = await kelmSaysNarrowing(root, lines)
  if ('error' in said) return { ok: false, ...said }
  if (!said.narrowing) return widenView(root, oldMeaning, lines, options)
  const narrowed = (await holdingCopy(root, () => narrowView(root, lines, oldMeaning))) ?? stillWorking(root)
  if (!narrowed.ok) return narrowed
  const { unsavedLeaving } = narrowed
  return { ok: true, widened: false, ...(unsavedLeaving.length > 0 ? { unsavedLeaving } : {}) }
}

/** Asks the engine whether a change takes nothing in. */
async function kelmSaysNarrowing(
  root: string,
  lines: string[],
): Promise<{ narrowing: boolean } | { error: string; code?: string }> {
  const save = (await readPositionNow(root))?.revision
  if (!save) return { error: `${UNREAD_POSITION}: nothing changed` }
  const asked = [...lines]
  for (let round = 0; round < ROUNDS; round++) {
    const reading = await withPathList(asked, file => viewSyncDry(root, save, file))
    if (reading.status === DONE) return { narrowing: reading.files === 0 && reading.inTheWay.length === 0 }
    if (reading.status === STOPPED_BY_FILES && reading.inTheWay.length > 0) return { narrowing: false }
    if (reading.status !== STOPPED_BY_FILES || reading.leavingUnsaved.length === 0) {
      const refusal = viewSyncRefusal(reading)
      return { ...refusal, error: `${refusal.error}; nothing changed` }
    }
    // Unsaved files stay on disk when they leave; kept in for the question, they no longer hide a pure narrowing.
    // Whether blanks at the end are the name's own is not told.
    const names = reading.leavingUnsaved.flatMap(path => [...new Set([path, path.trimEnd()])])
    asked.push(...names.map(name => `!/${literalViewPath(name)}`))
  }
  return { error: 'kelm could not say what this change would do: nothing changed' }
}

/** Rewrites the rules and nothing else: what leaves the view stays on disk. */
async function narrowView(
  root: string,
  lines: string[],
  oldMeaning: string[],
): Promise<{ ok: true; unsavedLeaving: string[] } | ViewRefused> {
  const save = (await readPositionNow(root))?.revision
  const status = await projectStatusQuiet(root)
  const [from, to] = [compileView(oldMeaning), compileView(viewMeaning(lines))]
  const leaving = (status.ok ? status.files : [])
    .map(file => file.rel)
    .filter(path => inViewUnder(from, path) && !inViewUnder(to, path))
  if (!isView(root, oldMeaning)) return CHANGED_MEANWHILE
  const written = setViewRules(root, lines)
  if (!written.ok) return { ok: false, error: written.error || 'could not write the view' }
  if (save) recordNarrowed(root, save)
  // What a pattern let in may lie here already, so that it looked like a narrowing: the engine takes it up with its next sync.
  const isPlain = [...oldMeaning, ...viewMeaning(lines)].every(explicitRule)
  if (save && !isPlain) await kelm(root, ['sync', save], { offline: true })
  return { ok: true, unsavedLeaving: [...new Set(leaving)].sort() }
}

/** The change of each copy's view that was asked for last. */
const last = new Map<string, Promise<unknown>>()

/** Makes one change of a copy's view after the other: each is worked out from what the one before left. */
export async function viewInTurn<Answer>(root: string, change: () => Promise<Answer>): Promise<Answer> {
  const key = pathKey(root)
  const turn = (last.get(key) ?? Promise.resolve()).then(change, change)
  last.set(key, turn)
  try {
    return await turn
  } finally {
    if (last.get(key) === turn) last.delete(key)
  }
}
