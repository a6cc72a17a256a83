import type { Store } from './database.ts'
import { compareLists, type FileChange, type FileEntry, fileAt, filesBelow, folderAt, sameFile } from './file-lists.ts'
import type { Link } from './saves.ts'

export type Clash = {
  path: string
  base: FileEntry | undefined
  mine: FileEntry | undefined
  theirs: FileEntry | undefined
}

export type Merged = {
  /** What changes on this side for the merge. */
  edits: Map<string, FileEntry | undefined>
  clashes: Clash[]
  /** A path that one side made a file and the other a folder: no merge can hold both. */
  blocked: string | undefined
}

/** Merges two file lists by path: whoever changed a path alone wins it, and equal content is no clash. */
export function mergeLists(store: Store, base: string, mine: string, theirs: string): Merged {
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
