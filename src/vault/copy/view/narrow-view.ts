import { kelm } from '../../engine/kelm.ts'
import { DONE, STOPPED_BY_FILES } from '../../engine/output/sync-output.ts'
import { withPathList } from '../../engine/path-args.ts'
import { readPositionNow, UNREAD_POSITION } from '../../history/position.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { isView, setViewRules } from '../../history/view-rules-file.ts'
import { explicitRule, literalViewPath, viewMeaning } from '../../rules/view-lines.ts'
import { compileView, inViewUnder } from '../../rules/view-matcher.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { recordNarrowed } from './narrowed-record.ts'
import type { ViewChange, ViewRefused } from './view-answer.ts'
import { CHANGED_MEANWHILE, viewSyncDry, viewSyncRefusal } from './view-dry-run.ts'
import { stillWorking, widenView } from './widen-view.ts'

const ROUNDS = 3

/** Narrows the view when the engine confirms that the change leaves things out only, else widens it. */
export async function narrowOrWiden(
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
