import type { Store } from './database.ts'
import { EMPTY_LIST, editList } from './file-lists.ts'
import { type Merged, mergeLinks, mergeLists } from './merge-lists.ts'
import { commonSave, makeSave, type Save } from './saves.ts'
import { withoutSettled } from './settled-paths.ts'

/** Two saves of which neither holds the other: what they had in common, and what a merge changes on the first side. */
export type Merge = { base: Save | undefined; mine: Save; theirs: Save; merged: Merged }

export function mergeSaves(store: Store, mine: Save, theirs: Save): Merge {
  const base = commonSave(store, mine.id, theirs.id)
  const merged = mergeLists(store, base?.files ?? EMPTY_LIST, mine.files, theirs.files)
  return { base, mine, theirs, merged: withoutSettled(store, merged, mine.id, theirs.id) }
}

/** The save that ends a merge without clashes, or with all of them settled. */
export function saveMerge(
  store: Store,
  { base, mine, theirs, merged }: Merge,
  {
    branch,
    message,
    by,
    parents = [mine.id, theirs.id],
  }: { branch: string; message: string; by: string | number | undefined; parents?: string[] },
): Save {
  return makeSave(store, {
    parents,
    branch,
    files: editList(store, mine.files, merged.edits),
    links: mergeLinks(base?.links ?? [], mine.links, theirs.links),
    metadata: [
      ...(by === undefined ? [] : [['created-by', by] as [string, string | number]]),
      ['message', message],
      ['timestamp', Date.now()],
      ['branch', branch],
    ],
  })
}
