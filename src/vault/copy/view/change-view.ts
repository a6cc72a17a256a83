import { setViewRules, viewRulesOf } from '../../history/view-rules-file.ts'
import { cleanViewRules, explicitRule, rulePathsOf, viewMeaning } from '../../rules/view-lines.ts'
import { compileView, inViewUnder } from '../../rules/view-matcher.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { narrowOrWiden } from './narrow-view.ts'
import type { ViewChange } from './view-answer.ts'
import { BOTH_WAYS_WORDS } from './view-dry-run.ts'
import { intersectionRules, type ViewJudgement, viewChangeByKelm, viewChangeOf } from './view-judgement.ts'
import { viewInTurn } from './view-turns.ts'
import { stillWorking, widenView } from './widen-view.ts'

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
