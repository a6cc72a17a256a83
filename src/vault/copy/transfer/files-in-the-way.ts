import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { firstFew } from '../../../base/texts.ts'
import type { SyncRun } from '../../engine/output/sync-output.ts'
import type { WhyStopped } from '../../engine/output/why-stopped.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { lastMakerOf } from '../../history/save-maker.ts'
import { localRevision } from '../../history/synced-mark.ts'
import { setViewRules, viewRulesOf } from '../../history/view-rules-file.ts'
import { neverSharedTest } from '../../never-share/is-never-shared.ts'
import { literalViewPath, viewLinesFor } from '../../rules/view-lines.ts'
import { markedViews, settleMarkedFirst } from '../clashes/beside/marked-views.ts'
import { readSuperposed } from '../clashes/beside/superposition-record.ts'
import { restoreSetAside, setAsideFiles, setAsideWords } from '../files/set-aside.ts'
import { SAVE_FIRST } from '../files/unsaved-edits.ts'
import { pastLeftStaged } from '../saves/commit/staging-list.ts'

/**
 * Makes a run that moves the copy. What a save that was cut short left staged does not stop it, nor does what this person
 * always kept to themself, such as a file of settings: that stays in use, and the copy leaves out the one that others share
 * under its name, as `aside` tells. Put back over theirs, it would go out with the next save.
 */
export async function pastOwnFiles<Run extends { ok: boolean } & Pick<WhyStopped, 'edits' | 'mayHaveClashed'>>(
  root: string,
  run: () => Promise<Run>,
): Promise<Run & { aside?: string }> {
  const first = await pastLeftStaged(root, run)
  if (first.ok || !first.edits?.length) return first
  const own = await ownFiles(root, first.edits)
  const view = viewRulesOf(root)
  if (own.length === 0 || !view.ok) return first
  setViewRules(root, without(view.rules, own))
  const again = await pastLeftStaged(root, run)
  if (again.ok || !again.edits) return { ...again, aside: ownWords(own) }
  setViewRules(root, view.rules)
  return again
}

/** Those that the rules keep out of saves, and that were in none ever. */
async function ownFiles(root: string, paths: readonly string[]): Promise<string[]> {
  const isNeverShared = neverSharedTest(root)
  const here = await localRevision(root)
  const own: string[] = []
  // No view leaves out a name with a backslash, which it takes for a slash: that file stops the run.
  for (const path of paths.filter(path => !path.includes('\\')))
    if (isNeverShared(path, false) && !(here && (await lastMakerOf(root, path, here)))) own.push(path)
  return own
}

/** The view that leaves these files out, too. */
function without(view: string[], files: string[]): string[] {
  const lines = viewLinesFor(
    'exclude',
    files.map(path => ({ path: literalViewPath(path), dir: false })),
  )
  return view.length > 0 ? [...view, ...lines.filter(line => !line.startsWith('#'))] : lines
}

function ownWords(files: string[]): string {
  const them = files.length > 1 ? 'them' : 'it'
  return `others share ${firstFew(files)} now, and you keep yours to yourself: yours stays as it is, and this copy leaves theirs out (\`quarn sparse-checkout <project> add <file>\` brings ${them})`
}

/**
 * Makes a sync. Where others have changed a file since this person stopped sharing it, it comes back into the project: the one
 * that lies here goes aside, since no save could take it out of the way.
 */
export async function pastUnshared<Sync extends { run: SyncRun & { aside?: string } }>(
  root: string,
  sync: () => Promise<Sync>,
): Promise<Sync> {
  const first = await sync()
  const inTheWay = first.run.ok ? [] : await unshared(root, first.run.edits)
  if (inTheWay.length === 0) return first
  const { run: setAside } = setAsideFiles(root, inTheWay)
  if (setAside.files.length === 0) return first
  const again = await sync()
  if (again.run.ok || again.run.mayHaveClashed) {
    const words = [again.run.aside, setAsideWords(setAside), sharedAgainWords(root, setAside.files)]
    return { ...again, run: { ...again.run, aside: words.filter(Boolean).join('. ') } }
  }
  restoreSetAside(root, setAside, new Set(setAside.files.filter(path => existsSync(join(root, path)))))
  return again
}

/** Those that no save takes: shared no more, or written where another project filled the folder. */
async function unshared(root: string, paths: readonly string[] = []): Promise<string[]> {
  if (paths.length === 0) return []
  const status = await projectStatusQuiet(root)
  const unsavable = status.ok ? status.unsavable : []
  const filled = new Set(unsavable.flatMap(({ path, why }) => (why === 'filled' ? [path] : [])))
  const isNeverShared = neverSharedTest(root)
  const here = await localRevision(root)
  const found: string[] = []
  for (const path of paths) {
    const wasShared = here !== null && isNeverShared(path, false) && (await lastMakerOf(root, path, here)) !== undefined
    if (filled.has(path) || wasShared) found.push(path)
  }
  return found
}

/** The rules keep a file out of saves only until the last save holds it. */
function sharedAgainWords(root: string, files: string[]): string | undefined {
  const isNeverShared = neverSharedTest(root)
  const shared = files.filter(path => isNeverShared(path, false))
  if (shared.length === 0) return undefined
  const [them, places] = shared.length > 1 ? ['them', 'their places'] : ['it', 'its place']
  return `Others changed ${firstFew(shared)} since you stopped sharing ${them}, so the project has ${them} again, and the next save sends what you copy back to ${places}: \`quarn ignore <file>\` before that keeps yours to yourself`
}

/** How the refusal begins where a link or another project has the place of files that come. */
export const MOVE_AWAY = 'move this out of the way first'

/** The refusal of a move that would write over unsaved edits; undefined when none were in its way. */
export async function saveFirstWords(root: string, paths: string[] | undefined): Promise<string | undefined> {
  if (!paths) return undefined
  const views = await markedViews(root)
  const marked = paths.filter(path => views.some(({ at }) => at === path))
  if (marked.length > 0) return `${settleMarkedFirst(marked)}, which the incoming version also changes`
  const status = await projectStatusQuiet(root)
  const unsavable = status.ok ? status.unsavable.map(({ path }) => path) : []
  // What is left out of what is shared stays on this disk, and other saves may hold it.
  const isNeverShared = neverSharedTest(root)
  const changed = new Set(status.ok ? status.files.map(({ rel }) => rel) : paths)
  const inNoSave = [
    ...unsavable.filter(path => paths.some(other => other === path || other.startsWith(`${path}/`))),
    ...paths.filter(path => !changed.has(path) && isNeverShared(path, false)),
  ]
  if (inNoSave.length > 0)
    return `${MOVE_AWAY}: ${firstFew(inNoSave)}. No save takes what you have there, and others' files are to come there`
  return paths.length > 0
    ? `${SAVE_FIRST}you have unsaved changes to ${firstFew(asSeen(root, paths))}, which the incoming version also changes`
    : `${SAVE_FIRST}this folder has unsaved changes that the incoming version also changes`
}

/** What somebody changes in the version shown at a path lies in a file of its own, which they never see. */
function asSeen(root: string, paths: string[]): string[] {
  const clashes = Object.entries(readSuperposed(root).paths)
  const pathOf = (file: string) => clashes.find(([, { versions }]) => versions.some(({ at }) => at === file))?.[0]
  return [...new Set(paths.map(path => pathOf(path) ?? path))]
}
