import { byText } from '../../base/texts.ts'
import { isWithin } from '../rules/path-in-project.ts'
import { tagList } from '../rules/tag-word.ts'
import { visibleCopy } from './live-tags.ts'
import { nameTest, normalTagPath, type Walk } from './tag-paths.ts'
import type { ParentedTags, TagCopy, Tagged, TaggedFolder } from './tag-records.ts'

/** What files and folders are asked for by. */
export type TagQuery = {
  all?: string[]
  any?: string[]
  none?: string[]
  /** Files below folders that have any of these words. */
  under?: string[]
  /** A word counts only in a group under all of these parents; alone, what has such a group. */
  parents?: string[]
  notParents?: string[]
  /** Only this folder, and what lies below it. */
  prefix?: string
  name?: string
}

type FoundFile = { path: string; tags: string[]; parented?: ParentedTags[]; id?: string }
export type FoundTags = { files: FoundFile[]; folders: TaggedFolder[]; elsewhere: number }

type Wanted = Required<Pick<TagQuery, 'all' | 'any' | 'none' | 'under' | 'parents' | 'notParents'>>

/** The files of a copy that a query asks for, and the folders when it asks for words that they have. */
export function filterTags(
  copy: TagCopy | null,
  query: TagQuery,
  walk: Walk,
  folderExists: (path: string) => boolean = () => true,
): FoundTags {
  const index = copy ? indexOf(copy) : EMPTY
  const folders = copy ? visibleCopy(copy).folders : []
  const wanted = wantedIn(query)
  const prefix = normalTagPath(query.prefix ?? '')
  const inPrefix = prefixTest(prefix)
  const isNamed = nameTest(query.name)
  const isWanted = (path: string, entry: Tagged) =>
    inPrefix(path) && (!isNamed || isNamed(path)) && passes(entry, wanted)

  const files = candidates(
    index,
    folders.filter(({ path }) => folderExists(path)),
    wanted,
    prefix,
    walk,
  )
    .filter(file => isWanted(file.path, file))
    .map(({ path, tags, parented, id }) => ({ path, tags, ...(parented && { parented }), ...(id && { id }) }))
    .sort((a, b) => byText(a.path, b.path))
  const askFolders = wanted.all.length > 0 || wanted.any.length > 0 || isParentsOnly(wanted)
  const found = askFolders ? folders.filter(folder => isWanted(folder.path, folder) && folderExists(folder.path)) : []
  return { files, folders: found, elsewhere: index.elsewhere }
}

const EMPTY: TagIndex = { files: [], byPath: new Map(), byTag: new Map(), byParent: new Map(), elsewhere: 0 }

function wantedIn({ all, any, none, under, parents, notParents }: TagQuery): Wanted {
  return {
    all: tagList(all),
    any: tagList(any),
    none: tagList(none),
    under: tagList(under),
    parents: tagList(parents),
    notParents: tagList(notParents),
  }
}

function isParentsOnly({ all, any, under, parents }: Wanted): boolean {
  return parents.length > 0 && all.length === 0 && any.length === 0 && under.length === 0
}

/** The files worth testing: as few as the index can tell. */
function candidates(index: TagIndex, folders: TaggedFolder[], wanted: Wanted, prefix: string, walk: Walk): FoundFile[] {
  const { all, any, under, parents } = wanted
  const asFound = (path: string): FoundFile => index.byPath.get(path.toLowerCase()) ?? { path, tags: [] }
  if (under.length > 0) {
    const holders = folders.filter(folder => under.some(word => hasWord(folder, word, parents)))
    return [...new Set(holders.flatMap(({ path }) => walk(path)))].map(asFound)
  }
  if (all.length > 0) return shortest(all.map(word => index.byTag.get(word) ?? []))
  if (any.length > 0) return [...new Set(any.flatMap(word => index.byTag.get(word) ?? []))]
  if (isParentsOnly(wanted)) return shortest(parents.map(parent => index.byParent.get(parent) ?? []))
  return walk(prefix).map(asFound)
}

function shortest(lists: PlacedFile[][]): PlacedFile[] {
  return lists.reduce((least, list) => (list.length < least.length ? list : least))
}

function passes(entry: Tagged, wanted: Wanted): boolean {
  const { all, any, none, parents, notParents } = wanted
  const has = (word: string) => hasWord(entry, word, parents)
  return (
    all.every(has) &&
    (any.length === 0 || any.some(has)) &&
    !none.some(has) &&
    (!isParentsOnly(wanted) || groupsUnder(entry, parents).length > 0) &&
    !notParents.some(parent => groupsUnder(entry, [parent]).length > 0)
  )
}

function hasWord(entry: Tagged, word: string, parents: string[]): boolean {
  if (parents.length === 0 && entry.tags.includes(word)) return true
  return groupsUnder(entry, parents).some(({ tags }) => tags.includes(word))
}

function groupsUnder({ parented = [] }: Tagged, parents: string[]): ParentedTags[] {
  return parented.filter(group => parents.every(parent => group.parents.includes(parent)))
}

function prefixTest(prefix: string): (path: string) => boolean {
  if (prefix === '') return () => true
  const folder = prefix.toLowerCase()
  return path => {
    const plain = path.toLowerCase()
    return isWithin(plain, folder)
  }
}

/** A tagged file where it lies in this copy. */
export type PlacedFile = { path: string; tags: string[]; id: string; parented?: ParentedTags[] }

/** The tagged files of a copy by what is asked for; every list is ordered by path. */
type TagIndex = {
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
