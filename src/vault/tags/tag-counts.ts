import { byText } from '../../base/by-text.ts'
import { visibleCopy } from './live-tags.ts'
import { indexOf, type PlacedFile, parentsOf, wordsOf } from './tag-index.ts'
import { normalTagPath } from './tag-paths.ts'
import type { ParentedTags, TagCopy, Tagged, TaggedFolder } from './tag-records.ts'

type FolderTest = (path: string) => boolean
type Counted = { files: number; folders: number }
export type TagCount = Counted & { tag: string }
export type ParentCount = Counted & { parent: string; tags: (TagCount & { parents: string[] })[] }

/** How many files and folders of the copy have each word, the most used first. */
export function tagCounts(copy: TagCopy | null, folderExists: FolderTest = () => true): TagCount[] {
  if (!copy) return []
  const counts = new Map<string, TagCount>()
  for (const [tag, files] of indexOf(copy).byTag) counts.set(tag, { tag, files: files.length, folders: 0 })
  for (const folder of foldersHere(copy, folderExists)) {
    for (const tag of wordsOf(folder)) counted(counts, tag, { tag }).folders++
  }
  return mostFirst(counts.values(), ({ tag }) => tag)
}

/** The same by parent word; `bare` are the words without one. */
export function parentCounts(
  copy: TagCopy | null,
  folderExists: FolderTest = () => true,
): { parents: ParentCount[]; bare: TagCount[] } {
  const parents = new Map<string, Counted & { parent: string; words: Map<string, TagCount & { parents: string[] }> }>()
  const bare = new Map<string, TagCount>()
  const tally = (entry: Tagged, what: keyof Counted) => {
    const groups = entry.parented ?? []
    const plain = groups.filter(group => group.parents.length === 0).flatMap(group => group.tags)
    for (const tag of new Set([...entry.tags, ...plain])) counted(bare, tag, { tag })[what]++
    for (const parent of parentsOf(entry)) counted(parents, parent, { parent, words: new Map() })[what]++
    for (const group of groups) {
      const filed = group.parents.join(',')
      for (const parent of new Set(group.parents)) {
        const { words } = parents.get(parent)!
        for (const tag of new Set(group.tags)) {
          counted(words, `${filed}\n${tag}`, { tag, parents: group.parents })[what]++
        }
      }
    }
  }
  if (copy) {
    for (const file of indexOf(copy).files) tally(file, 'files')
    for (const folder of foldersHere(copy, folderExists)) tally(folder, 'folders')
  }
  return {
    parents: mostFirst(parents.values(), ({ parent }) => parent).map(({ words, ...count }) => ({
      ...count,
      tags: mostFirst(words.values(), ({ tag, parents }) => `${tag}\n${parents.join(',')}`),
    })),
    bare: mostFirst(bare.values(), ({ tag }) => tag),
  }
}

type MarkedFile = { path: string; tags: string[]; parented?: ParentedTags[] }

/** Everything tagged in the copy. */
export function taggedHere(
  copy: TagCopy | null,
  folderExists: FolderTest = () => true,
): { files: MarkedFile[]; folders: TaggedFolder[]; elsewhere: number } {
  if (!copy) return { files: [], folders: [], elsewhere: 0 }
  const { files, elsewhere } = indexOf(copy)
  return { files: files.map(marked), folders: foldersHere(copy, folderExists), elsewhere }
}

function marked({ path, tags, parented }: PlacedFile): MarkedFile {
  return { path, tags, ...(parented && { parented }) }
}

export type PathTags = { kind: 'file' | 'folder' | null; tags: string[]; parented?: ParentedTags[] }

export function tagsOfPath(copy: TagCopy | null, path: string): PathTags {
  if (!copy) return { kind: null, tags: [] }
  const wanted = normalTagPath(path).toLowerCase()
  const file = indexOf(copy).byPath.get(wanted)
  const folder = file ? undefined : visibleCopy(copy).folders.find(({ path }) => path.toLowerCase() === wanted)
  const found: Tagged | undefined = file ?? folder
  if (!found) return { kind: null, tags: [] }
  return { kind: file ? 'file' : 'folder', tags: found.tags, ...(found.parented && { parented: found.parented }) }
}

function foldersHere(copy: TagCopy, folderExists: FolderTest): TaggedFolder[] {
  return visibleCopy(copy).folders.filter(({ path }) => folderExists(path))
}

function counted<Row extends object>(rows: Map<string, Row & Counted>, key: string, row: Row): Row & Counted {
  const known = rows.get(key)
  if (known) return known
  const made = { ...row, files: 0, folders: 0 }
  rows.set(key, made)
  return made
}

function mostFirst<Row extends Counted>(rows: Iterable<Row>, name: (row: Row) => string): Row[] {
  return [...rows].sort((a, b) => b.files + b.folders - a.files - a.folders || byText(name(a), name(b)))
}
