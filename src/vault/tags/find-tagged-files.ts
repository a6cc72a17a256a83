import { byText } from '../../base/by-text.ts'
import { tagList } from '../rules/tag-word.ts'
import { visibleCopy } from './live-tags.ts'
import { indexOf, type PlacedFile, type TagIndex } from './tag-index.ts'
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
    return plain === folder || plain.startsWith(`${folder}/`)
  }
}
