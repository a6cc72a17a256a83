import { DONE, STOPPED_BY_FILES } from '../../engine/output/sync-output.ts'
import { withPathList } from '../../engine/path-args.ts'
import { readPositionNow, UNREAD_POSITION } from '../../history/position.ts'
import { byDepthThenName, cleanViewRules, rulePathsOf, viewMeaning } from '../../rules/view-lines.ts'
import { compileView, inViewUnder, PROBE_CHILD } from '../../rules/view-matcher.ts'
import { isStagedRefusal, STAGED_WORDS, viewSyncDry, viewSyncRefusal } from './view-dry-run.ts'

/** Whether a change of view takes in more, leaves more out, or both. */
export type ViewJudgement = { widens: boolean; narrows: boolean } | { error: string; code?: string }

type Probe = { path: string; isDir: boolean }

/** Judges two views by themselves, which plain paths allow. */
export function viewChangeOf(oldMeaning: string[], newMeaning: string[]): Extract<ViewJudgement, { widens: boolean }> {
  const [from, to] = [compileView(oldMeaning), compileView(newMeaning)]
  const judgement = { widens: false, narrows: false }
  for (const { path, isDir } of probePaths(oldMeaning, newMeaning)) {
    const [before, after] = [inViewUnder(from, path, isDir), inViewUnder(to, path, isDir)]
    if (after && !before) judgement.widens = true
    if (before && !after) judgement.narrows = true
  }
  return judgement
}

/** Where two views of plain paths can differ: at each path named, anywhere else inside it, and anywhere else at all. */
function probePaths(oldMeaning: string[], newMeaning: string[]): Probe[] {
  const both = (path: string): Probe[] => [
    { path, isDir: false },
    { path, isDir: true },
  ]
  const paths = new Set(rulePathsOf([...oldMeaning, ...newMeaning]).map(rule => rule.path))
  const named = [...paths].flatMap(path => [
    { path, isDir: true },
    { path, isDir: false },
    ...both(`${path}/${PROBE_CHILD}`),
  ])
  return [...both(PROBE_CHILD), ...named]
}

/** Rules that keep exactly what both views keep, or nothing when no list of plain paths says that. */
export function intersectionRules(oldMeaning: string[], newMeaning: string[]): string[] | undefined {
  const [from, to] = [compileView(oldMeaning), compileView(newMeaning)]
  const keptByBoth = ({ path, isDir }: Probe) => inViewUnder(from, path, isDir) && inViewUnder(to, path, isDir)
  const folders = new Map<string, boolean>()
  for (const { path, dir } of rulePathsOf([...oldMeaning, ...newMeaning]))
    folders.set(path, dir || folders.get(path) === true)
  const lines = ['# Written by Velloran: what this copy keeps of both views, while the change lands.']
  if (!keptByBoth({ path: PROBE_CHILD, isDir: false })) lines.push('**')
  for (const [path, isDir] of [...folders].sort(([a], [b]) => byDepthThenName(a, b)))
    lines.push(`${keptByBoth({ path, isDir }) ? '!/' : '/'}${path}${isDir ? '/' : ''}`)
  const clean = cleanViewRules(lines)
  if (!clean.ok) return undefined
  const rules = compileView(viewMeaning(clean.cleaned))
  const isExact = probePaths(oldMeaning, newMeaning).every(
    probe => inViewUnder(rules, probe.path, probe.isDir) === keptByBoth(probe),
  )
  return isExact ? clean.cleaned : undefined
}

/** Has the engine judge a view with patterns. */
export async function viewChangeByKelm(root: string, lines: string[]): Promise<ViewJudgement> {
  const save = (await readPositionNow(root))?.revision
  if (!save) return { error: UNREAD_POSITION }
  const reading = await withPathList(lines, file => viewSyncDry(root, save, file))
  if (isStagedRefusal(reading)) return { code: 'staged', error: STAGED_WORDS }
  if (reading.status !== DONE && reading.status !== STOPPED_BY_FILES) return viewSyncRefusal(reading)
  return {
    widens: reading.files > 0 || reading.inTheWay.length > 0,
    narrows: reading.deletes > 0 || reading.leavingUnsaved.length > 0,
  }
}
