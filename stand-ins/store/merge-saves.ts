import { fieldsOf, textsIn } from '../../src/base/json-of.ts'
import { type ClashRecord, RECORD, readRecord } from './clash-record.ts'
import type { Store } from './database.ts'
import {
  compareLists,
  EMPTY_LIST,
  editList,
  type FileChange,
  type FileEntry,
  fileAt,
  filesBelow,
  folderAt,
  sameFile,
} from './file-lists.ts'
import { olderFiles } from './older-files.ts'
import { commonSave, holds, type Link, makeSave, metadataOf, needSave, type Save, savesBeyond } from './saves.ts'

/** Two saves of which neither holds the other: what they had in common, what a merge changes on the first side, and its links. */
export type Merge = { base: Save | undefined; mine: Save; theirs: Save; merged: Merged; links: Link[] }

export function mergeSaves(store: Store, mine: Save, theirs: Save): Merge {
  const base = commonSave(store, mine.id, theirs.id)
  const all = mergeLists(store, base?.files ?? EMPTY_LIST, mine.files, theirs.files)
  // From another branch somebody may have taken a version on purpose.
  const isOneLine = base !== undefined && mine.branch === theirs.branch
  const lists = isOneLine ? withoutOlderFiles(store, all, base, mine, theirs) : all
  const merged = withSettledApart(store, withoutSettled(store, lists, mine.id, theirs.id), base, mine, theirs)
  const links = mergeLinks(base?.links ?? [], mine.links, theirs.links)
  return { base, mine, theirs, merged: withoutLinked(merged, links), links }
}

/**
 * Takes out of a merge what one side holds just as the other one's line held it since, and has changed again: nobody edited
 * that. An older history lay beside newer files, as after a backup was put back; so what that side added may be there only
 * because the other one has deleted it since.
 */
function withoutOlderFiles(store: Store, merged: Merged, base: Save, mine: Save, theirs: Save): Merged {
  const { edits, clashes } = merged
  if (clashes.length === 0) return merged
  const olderMine = olderFiles(store, theirs, base)
  const olderTheirs = olderFiles(store, mine, base)
  const isOlderMine = (clash: Clash) => olderMine.has(clash.path, clash.mine?.hash)
  const isOlderTheirs = (clash: Clash) => olderTheirs.has(clash.path, clash.theirs?.hash)
  merged.clashes = clashes.filter(clash => !isOlderMine(clash) && !isOlderTheirs(clash))
  for (const clash of clashes.filter(isOlderMine)) edits.set(clash.path, clash.theirs)
  if (clashes.some(isOlderMine))
    for (const { path, before, after } of compareLists(store, base.files, mine.files))
      if (!before && !fileAt(store, theirs.files, path) && olderMine.has(path, after?.hash)) edits.set(path, undefined)
  if (clashes.some(isOlderTheirs))
    for (const [path, after] of edits)
      if (!fileAt(store, mine.files, path) && olderTheirs.has(path, after?.hash)) edits.delete(path)
  return merged
}

/** What either side wrote into a folder that another project fills now stays on its own disk, and comes to no other. */
function withoutLinked(merged: Merged, links: Link[]): Merged {
  const isLinked = (path: string) => links.some(link => path.startsWith(`${link.path}/`))
  for (const [path, after] of merged.edits) if (after && isLinked(path)) merged.edits.delete(path)
  merged.clashes = merged.clashes.filter(({ path }) => !isLinked(path))
  return merged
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
  // One of them may have made a folder of it.
  merged.blocked ??= fileAndFolder(store, mine.files, merged)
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

export type Merged = {
  /** What changes on this side for the merge. */
  edits: Map<string, FileEntry | undefined>
  clashes: Clash[]
  /** A path that one side made a file and the other a folder: no merge can hold both. */
  blocked: string | undefined
}

export type Clash = {
  path: string
  base: FileEntry | undefined
  mine: FileEntry | undefined
  theirs: FileEntry | undefined
}

/** Merges two file lists by path: whoever changed a path alone wins it, and equal content is no clash. */
function mergeLists(store: Store, base: string, mine: string, theirs: string): Merged {
  const ours = new Map<string, FileChange>()
  for (const change of compareLists(store, base, mine)) ours.set(change.path, change)
  const merged: Merged = { edits: new Map(), clashes: [], blocked: undefined }
  const added: FileChange[] = []
  for (const { path, before, after } of compareLists(store, base, theirs)) {
    const own = ours.get(path)
    if (!own && !before) added.push({ path, before, after })
    if (!own) merged.edits.set(path, after)
    else if (own.after && after) {
      const both = mergeFiles(before, own.after, after)
      if (!both) merged.clashes.push({ path, base: before, mine: own.after, theirs: after })
      else if (!sameFile(both, own.after)) merged.edits.set(path, both)
    } else if (broughtBack(own)) merged.edits.set(path, after)
    else if ((own.after || after) && !broughtBack({ before, after }))
      merged.clashes.push({ path, base: before, mine: own.after, theirs: after })
  }
  followMoves(merged, [...ours.values()], added)
  merged.blocked = fileAndFolder(store, mine, merged)
  return merged
}

/** What one side wrote into a file goes with it to where the other side moved it: a folder's new name is no clash. */
function followMoves(merged: Merged, ours: FileChange[], theirs: FileChange[]): void {
  const halves = merged.clashes.filter(({ base, mine, theirs }) => base && !(mine && theirs))
  if (halves.length === 0) return
  const [ourPlaces, theirPlaces] = [ours, theirs].map(
    changes => new Map(changes.flatMap(change => (change.after && !change.before ? [[change.after.id, change]] : []))),
  )
  const followed = new Set<Clash>()
  for (const clash of halves) {
    const { path, base, mine, theirs } = clash
    const moved = (mine ? theirPlaces : ourPlaces)!.get(base!.id)
    const both = moved && mergeFiles(base, moved.after!, (mine ?? theirs)!)
    if (!both || (theirs && isTheirs(merged, moved.path))) continue
    if (mine) merged.edits.set(path, undefined)
    merged.edits.set(moved.path, both)
    followed.add(clash)
  }
  merged.clashes = merged.clashes.filter(clash => !followed.has(clash))
}

/** Whether the other side has changed a path, too. */
function isTheirs({ edits, clashes }: Merged, path: string): boolean {
  return edits.has(path) || clashes.some(clash => clash.path === path)
}

/** A file that was deleted and came back as it had been is another one by its id alone: nothing was changed. */
function broughtBack({ before, after }: Pick<FileChange, 'before' | 'after'>): boolean {
  return !!before && before.hash === after?.hash && before.executable === after.executable
}

/** One side may have changed the content, and the other whether the file can be run. Undefined when the content clashes. */
function mergeFiles(base: FileEntry | undefined, mine: FileEntry, theirs: FileEntry): FileEntry | undefined {
  if (mine.hash !== theirs.hash && mine.hash !== base?.hash && theirs.hash !== base?.hash) return undefined
  const { hash, size } = mine.hash === base?.hash ? theirs : mine
  const { executable } = mine.executable === base?.executable ? theirs : mine
  // Two people who added the same file gave it two ids: both sides must settle on the same one.
  const [id = mine.id] = [mine.id, theirs.id].sort()
  return executable ? { hash, id, size, executable } : { hash, id, size }
}

/** A path that this side, the merge done, would hold as a file and as a folder. */
export function fileAndFolder(store: Store, mine: string, merged: Merged): string | undefined {
  const added = [...merged.edits]
    .flatMap(([path, file]) => (file ? [path] : []))
    .concat(merged.clashes.map(clash => clash.path))
  if (added.length === 0) return undefined
  const isThere = (path: string): boolean => {
    if (merged.edits.has(path)) return merged.edits.get(path) !== undefined
    return mineHas(store, mine, path) === 'file'
  }
  const addedFolders = new Set<string>()
  for (const path of added) {
    for (let at = path.lastIndexOf('/'); at > 0; at = path.lastIndexOf('/', at - 1)) {
      const folder = path.slice(0, at)
      if (addedFolders.has(folder)) break
      addedFolders.add(folder)
      if (isThere(folder)) return folder
    }
  }
  return added.find(path => addedFolders.has(path) || stillFolder(store, mine, path, merged))
}

function mineHas(store: Store, root: string, path: string): 'file' | 'folder' | undefined {
  if (fileAt(store, root, path)) return 'file'
  return folderAt(store, root, path) ? 'folder' : undefined
}

/** Whether this side keeps files below a path that the other side made a file. */
function stillFolder(store: Store, root: string, path: string, merged: Merged): boolean {
  const folder = folderAt(store, root, path)
  if (!folder) return false
  for (const [below] of filesBelow(store, folder.list, `${path}/`)) {
    if (!merged.edits.has(below) || merged.edits.get(below)) return true
  }
  return false
}

/** Links are merged as files are; where both sides changed one, this side keeps its own. */
export function mergeLinks(base: Link[], mine: Link[], theirs: Link[]): Link[] {
  const text = (links: Link[], path: string) => JSON.stringify(links.find(link => link.path === path))
  const paths = new Set([...mine, ...theirs].map(link => link.path))
  return [...paths].sort().flatMap(path => {
    const side = text(mine, path) === text(base, path) ? theirs : mine
    return side.filter(link => link.path === path)
  })
}
