import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../../base/replace-file.ts'
import { firstFew } from '../../../base/texts.ts'
import type { WhyStopped } from '../../engine/output/why-stopped.ts'
import { readPosition } from '../../history/position.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { lastMakerOf } from '../../history/save-maker.ts'
import { setViewRules, viewRulesOf } from '../../history/view-rules-file.ts'
import { neverSharedTest } from '../../never-share/is-never-shared.ts'
import { rulesOnTheMove } from '../../never-share/moving-copy.ts'
import { DOT_IGNORE, ignoreText } from '../../never-share/never-share-list.ts'
import { MANIFEST_FILE, onlyNames } from '../../projects/manifest.ts'
import { onlyAddsRules } from '../../rules/never-share-rules.ts'
import { literalViewPath, viewLinesFor } from '../../rules/view-lines.ts'
import { keptTo } from '../files/file-at.ts'
import { withScratch } from '../files/scratch.ts'
import { restoreSetAside, setAsideFiles, setAsideWords } from '../files/set-aside.ts'
import { dropLeftStaged } from '../saves/commit/staging-list.ts'

/** What a run that moves a copy answers. */
type Run = { ok: boolean; switched?: boolean } & Pick<WhyStopped, 'edits' | 'mayHaveClashed'>

/** Something that stops a move, and that no person has to see to. */
type Obstacle = {
  /** Whether it may be this that stopped the run. */
  concerns(why: Run): boolean
  /** Takes it out of the way; answers nothing where there is none, or none that may go. */
  clear(root: string, edits: readonly string[]): Promise<Cleared | undefined>
  /** A file of the person's goes elsewhere: only where they hear of it. */
  isTold?: true
}

type Cleared = {
  /** The copy stays where it was: so does this. */
  undo?(): unknown
  /** The copy has moved. A text that it answers is for the person. */
  moved?(): unknown
}

/**
 * Makes a run that moves a copy, again and again past whatever stops it and may be got out of its way. A copy that can't be
 * moved in the end is left as it was. `aside` tells where a file of this person's went, or whose stays out.
 */
export async function pastObstacles<Answer extends Run>(
  root: string,
  run: () => Promise<Answer>,
  { mayTell = true } = {},
): Promise<Answer & { aside?: string }> {
  const left = new Set(OBSTACLES.filter(({ isTold }) => mayTell || !isTold))
  const cleared: Cleared[] = []
  let last = await run()
  try {
    while (!last.ok && (await clearNext(root, last, left, cleared))) last = await run()
  } finally {
    if (!hasMoved(last)) for (const { undo } of cleared.reverse()) await undo?.()
  }
  if (!hasMoved(last)) return last
  const told: unknown[] = []
  for (const { moved } of cleared) told.push(await moved?.())
  const aside = told.filter(words => typeof words === 'string').join('. ')
  return aside === '' ? last : { ...last, aside }
}

/** A merge that met a clash has moved the copy, too. */
function hasMoved({ ok, switched, mayHaveClashed }: Run): boolean {
  return ok || switched === true || mayHaveClashed
}

/** Clears one of what stopped the run, each obstacle once; false when there was nothing to clear. */
async function clearNext(root: string, why: Run, left: Set<Obstacle>, cleared: Cleared[]): Promise<boolean> {
  for (const obstacle of [...left].filter(({ concerns }) => concerns(why))) {
    const done = await obstacle.clear(root, why.edits ?? [])
    if (!done) continue
    left.delete(obstacle)
    cleared.push(done)
    return true
  }
  return false
}

/** What a save that was cut short left staged in the engine. */
const leftStaged: Obstacle = {
  concerns: ({ mayHaveClashed }) => mayHaveClashed,
  clear: async root => ((await dropLeftStaged(root)).dropped ? {} : undefined),
}

/**
 * A new name of the project, which others gave it and we wrote into its folder. Nobody sees that file, and the name comes
 * with the saves of whoever gave it.
 */
const newName: Obstacle = {
  concerns: ({ edits }) => edits?.includes(MANIFEST_FILE) === true,
  async clear(root) {
    const text = onlyNames(root)
    const saved = text === undefined ? undefined : await savedText(root, MANIFEST_FILE)
    if (saved === undefined) return undefined
    writeOrDelete(root, MANIFEST_FILE, saved)
    return { undo: () => writeOrDelete(root, MANIFEST_FILE, text!) }
  },
}

/** Never-share rules that were only added to the end of the list, as an earlier move does itself. They come along. */
const addedRules: Obstacle = {
  concerns: ({ edits }) => edits?.includes(DOT_IGNORE) === true,
  async clear(root) {
    const saved = await savedText(root, DOT_IGNORE)
    if (saved === undefined || !onlyAddsRules(saved ?? '', ignoreText(root) ?? '')) return undefined
    const rules = rulesOnTheMove(root)
    writeOrDelete(root, DOT_IGNORE, saved)
    return { undo: rules.end, moved: rules.end }
  },
}

/** What the copy's save holds of a file, null when it has none; undefined when that can't be read. */
async function savedText(root: string, path: string): Promise<string | null | undefined> {
  return withScratch(root, 'saved', async scratch => {
    const saved = await keptTo(root, path, scratch)
    return saved === 'written' ? readFileSync(scratch, 'utf8') : saved === 'absent' ? null : undefined
  })
}

function writeOrDelete(root: string, path: string, text: string | null): void {
  const file = join(root, path)
  if (text === null) rmSync(file, { force: true })
  else replaceFile(file, text)
}

/**
 * What this person always kept to themself, such as a file of settings: that stays in use, and the copy leaves out the one
 * that others share under its name. Put back over theirs, it would go out with the next save.
 */
const ownFiles: Obstacle = {
  concerns: ({ edits = [] }) => edits.length > 0,
  async clear(root, edits) {
    // No view leaves out a name with a backslash, which it takes for a slash: that file stops the run.
    const kept = await keptHome(root, edits)
    const own = kept.flatMap(({ path, wasShared }) => (wasShared || path.includes('\\') ? [] : [path]))
    const view = viewRulesOf(root)
    if (own.length === 0 || !view.ok) return undefined
    setViewRules(root, without(view.rules, own))
    return { undo: () => setViewRules(root, view.rules), moved: () => ownWords(own) }
  },
}

/** Those of these files that the rules keep out of saves, and whether one had them up to the save that the copy is on. */
async function keptHome(root: string, paths: readonly string[]): Promise<{ path: string; wasShared: boolean }[]> {
  const isNeverShared = neverSharedTest(root)
  const here = (await readPosition(root))?.revision ?? null
  const kept: { path: string; wasShared: boolean }[] = []
  for (const path of paths.filter(path => isNeverShared(path, false)))
    kept.push({ path, wasShared: here !== null && (await lastMakerOf(root, path, here)) !== undefined })
  return kept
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
 * What no save takes: shared no more, or written where another project filled the folder. Where others have changed it since,
 * it comes back into the project, and the one that lies here goes aside.
 */
const unshared: Obstacle = {
  concerns: ({ edits = [] }) => edits.length > 0,
  isTold: true,
  async clear(root, edits) {
    const kept = await keptHome(root, edits)
    const wasShared = kept.flatMap(({ path, wasShared }) => (wasShared ? [path] : []))
    const { run } = setAsideFiles(root, [...wasShared, ...(await filledByOthers(root, edits))])
    if (run.files.length === 0) return undefined
    return {
      undo: () => restoreSetAside(root, run, () => 'none'),
      moved: () => [setAsideWords(run), ...sharedAgainWords(root, run.files)].join('. '),
    }
  },
}

async function filledByOthers(root: string, paths: readonly string[]): Promise<string[]> {
  const status = await projectStatusQuiet(root)
  const unsavable = status.ok ? status.unsavable : []
  const filled = new Set(unsavable.flatMap(({ path, why }) => (why === 'filled' ? [path] : [])))
  return paths.filter(path => filled.has(path))
}

/** The rules keep a file out of saves only until the last save holds it. */
function sharedAgainWords(root: string, files: string[]): string[] {
  const isNeverShared = neverSharedTest(root)
  const shared = files.filter(path => isNeverShared(path, false))
  if (shared.length === 0) return []
  const [them, places] = shared.length > 1 ? ['them', 'their places'] : ['it', 'its place']
  return [
    `Others changed ${firstFew(shared)} since you stopped sharing ${them}, so the project has ${them} again, and the next save sends what you copy back to ${places}: \`quarn ignore <file>\` before that keeps yours to yourself`,
  ]
}

/** What the rules keep at home is judged while they stand, also those that were added only. */
const OBSTACLES: readonly Obstacle[] = [leftStaged, ownFiles, unshared, newName, addedRules]
