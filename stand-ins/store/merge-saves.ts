import type { Store } from './database.ts'
import { EMPTY_LIST, editList } from './file-lists.ts'
import { type Merged, mergeLinks, mergeLists } from './merge-lists.ts'
import { commonSave, type Link, makeSave, type Save } from './saves.ts'
import { withSettledApart } from './settled-apart.ts'
import { withoutSettled } from './settled-paths.ts'

/** Two saves of which neither holds the other: what they had in common, what a merge changes on the first side, and its links. */
export type Merge = { base: Save | undefined; mine: Save; theirs: Save; merged: Merged; links: Link[] }

export function mergeSaves(store: Store, mine: Save, theirs: Save): Merge {
  const base = commonSave(store, mine.id, theirs.id)
  const lists = mergeLists(store, base?.files ?? EMPTY_LIST, mine.files, theirs.files)
  const merged = withSettledApart(store, withoutSettled(store, lists, mine.id, theirs.id), base, mine, theirs)
  const links = mergeLinks(base?.links ?? [], mine.links, theirs.links)
  return { base, mine, theirs, merged: withoutLinked(merged, links), links }
}

/** What either side wrote into a folder that another project fills now stays on its own disk, and comes to no other. */
function withoutLinked(merged: Merged, links: Link[]): Merged {
  const isLinked = (path: string) => links.some(link => path.startsWith(`${link.path}/`))
  for (const [path, after] of merged.edits) if (after && isLinked(path)) merged.edits.delete(path)
  merged.clashes = merged.clashes.filter(({ path }) => !isLinked(path))
  return merged
}

/** The save that ends a merge without clashes, or with all of them settled. */
export function saveMerge(
  store: Store,
  { mine, theirs, merged, links }: Merge,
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
    links,
    metadata: [
      ...(by === undefined ? [] : [['created-by', by] as [string, string | number]]),
      ['message', message],
      ['timestamp', Date.now()],
      ['branch', branch],
    ],
  })
}
