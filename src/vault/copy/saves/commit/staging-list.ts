import { resolve } from 'node:path'
import { inSteps } from '../../../../base/pause.ts'
import type { Unheld } from '../../../engine/output/unsavable.ts'
import { type ChangedFile, projectStatusQuiet } from '../../../history/project-status.ts'
import { holdingCopy } from '../../../turns/holding-copy.ts'
import { dropLeftStaged } from './left-staged.ts'
import { namedChanges } from './named-changes.ts'
import { readPick, tellStaged, writePick } from './staging-file.ts'

export type StagedChanges =
  | {
      ok: true
      staged: ChangedFile[]
      unstaged: ChangedFile[]
      unheld: Unheld[]
      partial?: true
      neverShare?: ChangedFile
    }
  | { ok: false; staged: []; unstaged: []; unheld: []; error: string }

/** The changed files, split by whether the staging list holds them. What is changed no more leaves the list. */
export async function stagedChanges(root: string): Promise<StagedChanges> {
  const status = await projectStatusQuiet(root)
  if (!status.ok)
    return { ok: false, staged: [], unstaged: [], unheld: [], error: status.error || 'could not read what changed' }
  const picks = new Map([[resolve(root), new Set(readPick(root))]])
  const isPicked = ({ root: folder, rel }: ChangedFile) => {
    if (!picks.has(folder)) picks.set(folder, new Set(readPick(folder)))
    return picks.get(folder)!.has(rel)
  }
  const { neverShare } = status
  const staged: ChangedFile[] = []
  const unstaged: ChangedFile[] = []
  await inSteps(status.files, file => void (isPicked(file) ? staged : unstaged).push(file))
  if (neverShare && isPicked(neverShare)) staged.push(neverShare)
  if (!status.partial) for (const [folder, pick] of picks) dropUnchanged(folder, pick, staged)
  return {
    ok: true,
    staged,
    unstaged,
    unheld: status.unheld,
    ...(status.partial && { partial: true }),
    ...(neverShare && { neverShare }),
  }
}

/** Keeps what was staged since the list was read. */
function dropUnchanged(folder: string, pick: ReadonlySet<string>, staged: readonly ChangedFile[]): void {
  const changed = new Set(staged.flatMap(file => (file.root === folder ? [file.rel] : [])))
  if (changed.size === pick.size) return
  const listed = readPick(folder)
  writePick(
    folder,
    listed.filter(path => !pick.has(path) || changed.has(path)),
  )
}

/** Whether the staging list says what the next save takes. One of files that are changed no more says nothing. */
export async function isStaging(root: string): Promise<boolean> {
  if (readPick(root).length > 0) await stagedChanges(root).catch(() => {})
  return readPick(root).length > 0
}

/** Adds the changed files that the names select to the staging list, whole. */
export async function stagePaths(
  root: string,
  names: readonly string[],
): Promise<{ ok: true; staged: number; unknown?: string[] } | { ok: false; error: string }> {
  const named = await namedChanges(root, names)
  if (!named.ok) return { ok: false, error: named.error }
  let staged = 0
  for (const [folder, paths] of named.byRoot) {
    const pick = new Set(readPick(folder))
    const before = pick.size
    for (const path of paths) pick.add(path)
    writePick(folder, [...pick], Object.fromEntries(paths.map(path => [path, null])))
    staged += pick.size - before
  }
  if (staged > 0) await tellStaged(root)
  return { ok: true, staged, ...(named.unknown.length > 0 && { unknown: named.unknown }) }
}

/** Takes the files that the names select off the staging list; "." or "*" empties it. */
export async function unstagePaths(
  root: string,
  names: readonly string[],
): Promise<{ ok: true; unstaged: number; unknown?: string[] } | { ok: false; error: string }> {
  if (names.some(name => name === '.' || name === '*')) return emptyList(root)
  const named = await namedChanges(root, names)
  if (!named.ok) return { ok: false, error: named.error }
  let unstaged = 0
  for (const [folder, paths] of named.byRoot) {
    const pick = readPick(folder)
    const named = new Set(paths)
    const left = pick.filter(path => !named.has(path))
    if (left.length < pick.length) writePick(folder, left)
    unstaged += pick.length - left.length
  }
  if (unstaged > 0) await tellStaged(root)
  return { ok: true, unstaged, ...(named.unknown.length > 0 && { unknown: named.unknown }) }
}

async function emptyList(root: string): Promise<{ ok: true; unstaged: number } | { ok: false; error: string }> {
  const status = await projectStatusQuiet(root)
  if (!status.ok) return { ok: false, error: status.error || 'could not read what changed' }
  let unstaged = 0
  for (const folder of new Set([resolve(root), ...status.files.map(file => file.root)])) {
    unstaged += readPick(folder).length
    writePick(folder, [])
  }
  // A full disk refuses the lock for it, and the list is empty all the same.
  await holdingCopy(root, () => dropLeftStaged(root), 0).catch(() => {})
  if (unstaged > 0) await tellStaged(root)
  return { ok: true, unstaged }
}
