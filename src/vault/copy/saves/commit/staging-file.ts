import { rmSync } from 'node:fs'
import { join, relative, resolve, sep } from 'node:path'
import { readFields } from '../../../../base/json-file.ts'
import { asFields, isRecord } from '../../../../base/json-of.ts'
import { replaceFile } from '../../../../base/replace-file.ts'
import { tellOthers } from '../../../engine/copy-memos.ts'
import { tellTreeChanged } from '../../../engine/tree-changes.ts'
import { noPaths } from '../../clashes/beside/superposition-record.ts'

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

/** While something is staged, the project doesn't save by itself: whoever shows it hears of that, in other processes too. */
export async function tellStaged(root: string): Promise<void> {
  tellTreeChanged(root)
  await tellOthers(root, 'stage')
}

/** An absolute path as a project path. */
export function inRoot(root: string, path: string): string {
  return relative(resolve(root), path).split(sep).join('/')
}
