import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { firstFew } from '../../../base/first-few.ts'
import { restoreSetAside, setAsideFiles, setAsideWords } from '../../downloads/set-aside.ts'
import type { SyncRun } from '../../engine/output/sync-output.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { lastMakerOf } from '../../history/save-maker.ts'
import { localRevision } from '../../history/synced-mark.ts'
import { neverSharedTest } from '../../never-share/is-never-shared.ts'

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
  const unheld = status.ok ? status.unheld : []
  const filled = new Set(unheld.flatMap(({ path, why }) => (why === 'filled' ? [path] : [])))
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
