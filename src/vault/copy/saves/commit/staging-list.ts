import { rmSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { readFields } from '../../../../base/json-file.ts'
import { asFields, asList, isRecord } from '../../../../base/json-of.ts'
import { inSteps } from '../../../../base/pause.ts'
import { replaceFile } from '../../../../base/replace-file.ts'
import { tellOthers } from '../../../engine/copy-memos.ts'
import { copyStatus } from '../../../engine/copy-status.ts'
import type { Unsavable } from '../../../engine/output/unsavable.ts'
import { unstageAll } from '../../../engine/stage.ts'
import { tellTreeChanged } from '../../../engine/tree-changes.ts'
import { type ChangedFile, projectStatusQuiet } from '../../../history/project-status.ts'
import { holdingCopy } from '../../../turns/holding-copy.ts'
import { noPaths } from '../../clashes/beside/superposition-record.ts'
import { namedChanges } from './named-changes.ts'

/** The staging list of a project: the changed files, whole or in part, that the next asked save takes. */
const PICK_FILE = '.quarn/velloran-pick'

/** The chosen change blocks of a file staged in part, and the save they were chosen against. */
export type PickedPart = { revision: string; ids: string[] }

type PickedParts = Record<string, PickedPart>

type PickState = { v: 1; paths: string[]; parts?: PickedParts }

export function readPickState(root: string): PickState {
  const read = readFields(join(root, PICK_FILE))
  if (read.v !== 1 || !Array.isArray(read.paths)) return { v: 1, paths: [] }
  const paths = read.paths.filter(path => typeof path === 'string' && path !== '')
  const parts = Object.assign(noPaths<PickedPart>(), asFields(read.parts))
  return { v: 1, paths, ...(isRecord(read.parts) && { parts }) }
}

export function readPick(root: string): string[] {
  return readPickState(root).paths
}

export function readParts(root: string): PickedParts {
  return readPickState(root).parts ?? noPaths()
}

/**
 * Writes the staging list. Parts given replace those it held; null stages a file whole. A reader in another process
 * must never meet half a list: it would take it for none and save everything.
 */
export function writePick(
  root: string,
  paths: readonly string[],
  parts: Readonly<Record<string, PickedPart | null>> = {},
): void {
  const file = join(root, PICK_FILE)
  const listed = [...new Set(paths)].sort()
  if (listed.length === 0) {
    rmSync(file, { force: true })
    return
  }
  const before = readParts(root)
  const kept = listed.flatMap(path => {
    const part = Object.hasOwn(parts, path) ? parts[path] : before[path]
    return part ? [[path, part] as const] : []
  })
  const state: PickState = { v: 1, paths: listed, ...(kept.length > 0 && { parts: Object.fromEntries(kept) }) }
  replaceFile(file, JSON.stringify(state, null, 2))
}

const LEFT_FILE = '.quarn/velloran-left-out'

/** The changed files that somebody left out when they last saved what was staged. */
export function readLeftOut(root: string): string[] {
  return asList(readFields(join(root, LEFT_FILE)).paths).filter(path => typeof path === 'string')
}

export function writeLeftOut(root: string, paths: readonly string[]): void {
  const file = join(root, LEFT_FILE)
  if (paths.length === 0) rmSync(file, { force: true })
  else replaceFile(file, JSON.stringify({ paths }), { flush: false })
}

/** While something is staged, the project doesn't save by itself: whoever shows it hears of that, in other processes too. */
export async function tellStaged(root: string): Promise<void> {
  tellTreeChanged(root)
  await tellOthers(root, 'stage')
}

export type StagedChanges =
  | {
      ok: true
      staged: ChangedFile[]
      unstaged: ChangedFile[]
      unsavable: Unsavable[]
      partial?: true
      neverShare?: ChangedFile
    }
  | { ok: false; staged: []; unstaged: []; unsavable: []; error: string }

/** The changed files, split by whether the staging list holds them. What is changed no more leaves the list. */
export async function stagedChanges(root: string): Promise<StagedChanges> {
  const status = await projectStatusQuiet(root)
  if (!status.ok)
    return { ok: false, staged: [], unstaged: [], unsavable: [], error: status.error || 'could not read what changed' }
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
    unsavable: status.unsavable,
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

/** The engine may outlive a command that is killed: it takes this once it has left the copy's files alone. */
export async function awaitLeftEngine(root: string): Promise<void> {
  if (!(await copyStatus(root)).mergeWaits) await unstageAll(root)
}

/** Unstages what a save that was cut short left staged in the engine. */
export async function dropLeftStaged(root: string): Promise<{ dropped: boolean }> {
  const status = await copyStatus(root)
  return { dropped: status.staged.length > 0 && !status.mergeWaits && (await unstageAll(root)).ok }
}
