import { byText } from '../../base/by-text.ts'
import { visibleCopy } from './live-tags.ts'
import type { ParentedTags, TagCopy, Tagged } from './tag-records.ts'

/** A tagged file where it lies in this copy. */
export type PlacedFile = { path: string; tags: string[]; id: string; parented?: ParentedTags[] }

/** The tagged files of a copy by what is asked for; every list is ordered by path. */
export type TagIndex = {
  files: PlacedFile[]
  /** By path in lower case. */
  byPath: Map<string, PlacedFile>
  byTag: Map<string, PlacedFile[]>
  byParent: Map<string, PlacedFile[]>
  /** How many files are tagged on the vault that are not in this copy. */
  elsewhere: number
}

const indexes = new WeakMap<TagCopy, TagIndex>()

/** The index of what a copy shows now, made once for each copy. */
export function indexOf(copy: TagCopy): TagIndex {
  const seen = visibleCopy(copy)
  const known = indexes.get(seen)
  if (known) return known
  const index = indexed(seen)
  indexes.set(seen, index)
  return index
}

function indexed({ files, here }: TagCopy): TagIndex {
  const placed = files.flatMap(({ id, tags, parented }): PlacedFile[] => {
    const path = here.local[id]
    return path === undefined ? [] : [{ path, tags, id, ...(parented && { parented }) }]
  })
  placed.sort((a, b) => byText(a.path, b.path))
  const index: TagIndex = {
    files: placed,
    byPath: new Map(placed.map(file => [file.path.toLowerCase(), file])),
    byTag: new Map(),
    byParent: new Map(),
    elsewhere: files.length - placed.length,
  }
  for (const file of placed) {
    for (const word of wordsOf(file)) list(index.byTag, word).push(file)
    for (const parent of parentsOf(file)) list(index.byParent, parent).push(file)
  }
  return index
}

/** Every word of something tagged, in or out of groups, once. */
export function wordsOf({ tags, parented }: Tagged): Iterable<string> {
  return parented ? new Set([...tags, ...parented.flatMap(group => group.tags)]) : new Set(tags)
}

export function parentsOf({ parented }: Tagged): Iterable<string> {
  return parented ? new Set(parented.flatMap(group => group.parents)) : []
}

function list<Value>(lists: Map<string, Value[]>, key: string): Value[] {
  const known = lists.get(key)
  if (known) return known
  const made: Value[] = []
  lists.set(key, made)
  return made
}
