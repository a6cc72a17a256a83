import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { firstFew } from '../../../base/first-few.ts'
import { restoreSetAside, setAsideFiles, setAsideWords } from '../../downloads/set-aside.ts'
import type { SyncRun } from '../../engine/output/sync-output.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { lastMakerOf } from '../../history/save-maker.ts'
import { localRevision } from '../../history/synced-mark.ts'
import { setViewRules, viewRulesOf } from '../../history/view-rules-file.ts'
import { neverSharedTest } from '../../never-share/is-never-shared.ts'
import { literalViewPath, viewLinesFor } from '../../rules/view-lines.ts'

/**
 * Makes a sync. Files here that no save could take out of its way do not stop it. What this person always kept to themself,
 * such as a file of settings, stays in use, and the copy leaves out the one that others share under its name. What they
 * shared once, and others changed since, comes back into the project: the file here goes aside, if they can be told of it.
 */
export async function pastUnshared<Sync extends { run: SyncRun }>(
  root: string,
  sync: () => Promise<Sync>,
  mayTell: boolean,
): Promise<Sync & { aside?: string }> {
  const first = await sync()
  if (first.run.ok || !first.run.edits?.length) return first
  const view = viewRulesOf(root)
  if (!view.ok) return first
  const { own, unshared } = await inNoSave(root, first.run.edits)
  const { run: setAside } = setAsideFiles(root, mayTell ? unshared : [])
  if (own.length + setAside.files.length === 0) return first
  if (own.length > 0) setViewRules(root, without(view.rules, own))
  const again = await sync()
  if (again.run.ok || again.run.mayHaveClashed) {
    const words = [own.length > 0 && ownWords(own), setAside.files.length > 0 && setAsideWords(setAside)]
    return { ...again, aside: words.filter(Boolean).join('. ') }
  }
  if (own.length > 0) setViewRules(root, view.rules)
  restoreSetAside(root, setAside, new Set(setAside.files.filter(path => existsSync(join(root, path)))))
  return again
}

type InNoSave = {
  /** In no save ever. */
  own: string[]
  /** Shared no more, or written where another project filled the folder. */
  unshared: string[]
}

async function inNoSave(root: string, paths: readonly string[]): Promise<InNoSave> {
  const status = await projectStatusQuiet(root)
  const unheld = status.ok ? status.unheld : []
  const filled = new Set(unheld.flatMap(({ path, why }) => (why === 'filled' ? [path] : [])))
  const isNeverShared = neverSharedTest(root)
  const here = await localRevision(root)
  const found: InNoSave = { own: [], unshared: [] }
  for (const path of paths) {
    if (filled.has(path)) found.unshared.push(path)
    else if (isNeverShared(path, false)) {
      const wasShared = here !== null && (await lastMakerOf(root, path, here)) !== undefined
      found[wasShared ? 'unshared' : 'own'].push(path)
    }
  }
  return found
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
