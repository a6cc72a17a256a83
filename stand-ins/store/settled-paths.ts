import type { Store } from './database.ts'
import { fileAt } from './file-lists.ts'
import type { Merged } from './merge-lists.ts'
import { commonSave, holds, metadataOf, needSave, savesBeyond } from './saves.ts'

/**
 * Takes out of a merge what a person has settled before it: a save may name the paths it settled and the other side's
 * save it settled them against. Its side then wins them, unless the other side has changed them since.
 */
export function withoutSettled(store: Store, merged: Merged, mine: string, theirs: string): Merged {
  if (merged.clashes.length === 0) return merged
  const ours = settledPaths(store, mine, theirs)
  const others = settledPaths(store, theirs, mine)
  for (const clash of merged.clashes)
    if (!ours.has(clash.path) && others.has(clash.path)) merged.edits.set(clash.path, clash.theirs)
  merged.clashes = merged.clashes.filter(({ path }) => !ours.has(path) && !others.has(path))
  return merged
}

function settledPaths(store: Store, side: string, other: string): Set<string> {
  const settled = new Set<string>()
  const base = commonSave(store, side, other)?.id
  for (const save of savesBeyond(store, side, [base])) {
    const { against, paths } = settlingOf(String(metadataOf(save, 'velloran.settled') ?? ''))
    if (!against || !holds(store, other, against)) continue
    for (const path of paths) if (sameAt(store, path, against, other)) settled.add(path)
  }
  return settled
}

function sameAt(store: Store, path: string, a: string, b: string): boolean {
  return fileAt(store, needSave(store, a).files, path)?.hash === fileAt(store, needSave(store, b).files, path)?.hash
}

function settlingOf(text: string): { against?: string; paths: string[] } {
  try {
    const { against, paths } = JSON.parse(text) as { against?: unknown; paths?: unknown }
    if (typeof against !== 'string' || !Array.isArray(paths)) return { paths: [] }
    return { against, paths: paths.filter(path => typeof path === 'string') }
  } catch {
    return { paths: [] }
  }
}
