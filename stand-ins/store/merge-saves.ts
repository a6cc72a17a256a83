import { fieldsOf, textsIn } from '../../src/base/json-of.ts'
import { type ClashRecord, RECORD, readRecord } from './clash-record.ts'
import type { Store } from './database.ts'
import { EMPTY_LIST, editList, fileAt } from './file-lists.ts'
import { type Merged, mergeLinks, mergeLists } from './merge-lists.ts'
import { commonSave, holds, type Link, makeSave, metadataOf, needSave, type Save, savesBeyond } from './saves.ts'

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

/**
 * Adds to a merge the clashes that both sides settled, each their own way. Who kept the version at the path changed no file,
 * so that the other's choice would win without a word.
 */
function withSettledApart(store: Store, merged: Merged, base: Save | undefined, mine: Save, theirs: Save): Merged {
  if (!base || !fileAt(store, base.files, RECORD)) return merged
  const [before, ...after] = [base, mine, theirs].map(save => readRecord(store, save))
  const clashing = new Set(merged.clashes.map(({ path }) => path))
  const settled = Object.entries(before!.paths).filter(([path]) => {
    const isSame = hashAt(store, mine, path) === hashAt(store, theirs, path)
    return !isSame && !clashing.has(path) && !after.some(({ paths }) => paths[path])
  })
  if (settled.length === 0) return merged
  const since = [mine, theirs].map(side =>
    savesBeyond(store, side.id, [base.id]).map(save => ({ save, record: readRecord(store, save) })),
  )
  for (const [path, { versions }] of settled) {
    const isSettled = ({ paths, settled = [] }: ClashRecord) =>
      !paths[path] && versions.some(({ save, by }) => settled.includes(`${save}|${by}`))
    // What a side's settling left at the path, whatever was written there since.
    const [one, other] = since.map(saves => saves.find(({ record }) => isSettled(record))?.save)
    if (!one || !other || hashAt(store, one, path) === hashAt(store, other, path)) continue
    const at = ({ files }: Save) => fileAt(store, files, path)
    merged.edits.delete(path)
    merged.clashes.push({ path, base: at(base), mine: at(mine), theirs: at(theirs) })
  }
  return merged
}

const hashAt = (store: Store, { files }: Save, path: string): string | undefined => fileAt(store, files, path)?.hash

/**
 * Takes out of a merge what a person has settled before it: a save may name the paths it settled and the other side's
 * save it settled them against. Its side then wins them, unless the other side has changed them since.
 */
function withoutSettled(store: Store, merged: Merged, mine: string, theirs: string): Merged {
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
    const { against, paths } = fieldsOf(String(metadataOf(save, 'velloran.settled')))
    if (typeof against !== 'string' || !holds(store, other, against)) continue
    const [then, now] = [against, other].map(id => needSave(store, id)) as [Save, Save]
    for (const path of textsIn(paths)) if (hashAt(store, then, path) === hashAt(store, now, path)) settled.add(path)
  }
  return settled
}
