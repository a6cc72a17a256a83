import { firstFew } from '../../../base/first-few.ts'
import type { WhyStopped } from '../../engine/output/why-stopped.ts'
import { lastMakerOf } from '../../history/save-maker.ts'
import { localRevision } from '../../history/synced-mark.ts'
import { setViewRules, viewRulesOf } from '../../history/view-rules-file.ts'
import { neverSharedTest } from '../../never-share/is-never-shared.ts'
import { literalViewPath, viewLinesFor } from '../../rules/view-lines.ts'
import { pastLeftStaged } from '../saves/commit/left-staged.ts'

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
