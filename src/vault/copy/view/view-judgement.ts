import { firstFew } from '../../../base/texts.ts'
import { copyStatus } from '../../engine/copy-status.ts'
import { kelm } from '../../engine/kelm.ts'
import { heldOpenWords, scrubKelm } from '../../engine/output/error-words.ts'
import { DONE, readViewSync, STOPPED_BY_FILES, type ViewSyncReading } from '../../engine/output/sync-output.ts'
import { wholeRead } from '../../engine/output/why-stopped.ts'
import { withPathList } from '../../engine/path-args.ts'
import { hereElseOnVault } from '../../history/here-else-on-vault.ts'
import { readPositionNow, UNREAD_POSITION } from '../../history/position.ts'
import { byDepthThenName, cleanViewRules, rulePathsOf, viewMeaning } from '../../rules/view-lines.ts'
import { compileView, inViewUnder, PROBE_CHILD } from '../../rules/view-matcher.ts'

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
  if (reading.status !== DONE && reading.status !== STOPPED_BY_FILES) return viewSyncRefusal(reading)
  return {
    widens: reading.files > 0 || reading.inTheWay.length > 0,
    narrows: reading.deletes > 0 || reading.leavingUnsaved.length > 0,
  }
}

/** A merge that waits keeps the files staged that it brought. */
type DryReading = ViewSyncReading & { mergeWaits?: true }

/**
 * Asks the engine what syncing the copy's save again under the view in this file would do. `through` is how it is run: the
 * steps around other runs put versions of clashes that are shown here away for a moment.
 */
export async function viewSyncDry(
  root: string,
  save: string,
  viewFile: string,
  through: typeof kelm = kelm,
): Promise<DryReading> {
  const args = ['--json', '--dry-run', 'sync', save, '--view', viewFile]
  const run = await hereElseOnVault(root, async offline => wholeRead(await through(root, args, { offline })))
  const reading = readViewSync(run.out)
  return isStaged(reading) && (await copyStatus(root)).mergeWaits ? { ...reading, mergeWaits: true } : reading
}

const isStaged = ({ status, message }: ViewSyncReading) => status === 3 && /staged state/i.test(message)

type ViewSyncRefusal = { code?: string; error: string }

/** Why a sync with such a reading cannot be done. */
export function viewSyncRefusal(reading: DryReading): ViewSyncRefusal {
  if (reading.mergeWaits) return { code: 'merge_pending', error: MERGE_FIRST }
  if (isStaged(reading)) return { code: 'staged', error: STAGED_WORDS }
  const plain = reading.out.split('\n').filter(line => !line.startsWith('{'))
  const heldOpen = heldOpenWords([reading.message, ...plain].join('\n'))
  if (heldOpen) return { code: 'in_use', error: heldOpen }
  if (reading.leavingUnsaved.length > 0) return { code: 'both_ways', error: BOTH_WAYS_WORDS }
  if (reading.status === STOPPED_BY_FILES && reading.inTheWay.length > 0) {
    const them = reading.inTheWay.length > 1 ? 'them' : 'it'
    const error = `${firstFew(reading.inTheWay)} could not be set aside out of the way: close what holds ${them} and try again`
    return { code: 'in_use', error }
  }
  const detail = (scrubKelm(plain.join('\n')) || reading.message).slice(0, 200) || 'kelm said nothing'
  return { error: `what this copy would take in could not be read (${detail}): nothing moved` }
}

const MERGE_FIRST =
  'a merge is waiting here: finish it (`quarn resolve <project> mine|theirs|file`) or undo it (`quarn resolve <project> abort`), then change what this copy keeps'
const STAGED_WORDS =
  'some files are staged for the next save (`quarn add`): save them, or unstage them (`quarn unstage .`), then change what this copy keeps'
export const BOTH_WAYS_WORDS =
  'these rules were written by hand, and the change both takes in more and leaves some out, which cannot be done safely in one step: leave out what goes first (sparse-checkout --remove), then take in what comes (--add)'

/** Another process changed the view since this change of it was worked out. */
export const CHANGED_MEANWHILE = {
  ok: false as const,
  error: 'what this copy keeps was changed from elsewhere meanwhile: ask again',
}
