import { join } from 'node:path'
import { isFolder } from '../../base/files-and-folders.ts'
import { pause } from '../../base/pause.ts'
import { plainDeep } from '../../base/plain-text.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { byText } from '../../base/texts.ts'
import { isRecent } from '../../base/times.ts'
import { mintRefused } from '../cloud/vault-tokens.ts'
import { localFiles, localWalk } from '../never-share/local-walk.ts'
import { type HostedProject, tagsRoot } from '../projects/hosted-project.ts'
import {
  type FoundTags,
  filterTags,
  indexOf,
  type PlacedFile,
  parentsOf,
  type TagQuery,
  wordsOf,
} from './find-tagged-files.ts'
import { placeKept } from './follow-moved-files.ts'
import { type HiddenTags, hiddenTags, visibleCopy } from './live-tags.ts'
import { type Refreshed, refreshTags } from './refresh-tags.ts'
import { readCopy } from './tag-copy.ts'
import { NOT_OPEN, tagIO } from './tag-link.ts'
import { normalTagPath } from './tag-paths.ts'
import type { ParentedTags, TagCopy, Tagged, TaggedFolder, TagIO } from './tag-records.ts'

/** A copy younger than this answers reads without a question to the vault. */
export const TAGS_FRESH_MS = 60_000

/** `offline` is set while the vault can't be asked, or keeps the project from who asks: when what stands here was read. */
type TagsRead<Read> = ({ ok: true; offline?: { fetchedAt: number; isClosed?: true } } & Read) | Refused

export async function filterProjectTags(
  folder: string,
  query: TagQuery,
  { fresh = false }: { fresh?: boolean } = {},
): Promise<TagsRead<{ answer: FoundTags }>> {
  const read = (copy: TagCopy | null, root: string) => ({
    answer: filterTags(copy, query, localWalk(root), folderHere(root)),
  })
  return plainDeep(await reading(folder, read, fresh))
}

export async function projectTagCounts(folder: string): Promise<TagsRead<{ tags: TagCount[] }>> {
  return plainDeep(await reading(folder, (copy, root) => ({ tags: tagCounts(copy, folderHere(root)) })))
}

export async function projectParentCounts(
  folder: string,
): Promise<TagsRead<{ parents: ParentCount[]; bare: TagCount[] }>> {
  return plainDeep(await reading(folder, (copy, root) => parentCounts(copy, folderHere(root))))
}

/** Everything that is tagged in a project's copy. */
export async function projectTagMarks(folder: string): Promise<TagsRead<ReturnType<typeof taggedHere>>> {
  return plainDeep(await reading(folder, (copy, root) => taggedHere(copy, folderHere(root))))
}

/** The tags of one file or folder. */
export async function pathTags(folder: string, path: string): Promise<TagsRead<PathTags>> {
  return plainDeep(await reading(folder, copy => tagsOfPath(copy, path)))
}

/** What was taken off a project's files and folders, or has ended. */
export async function projectHiddenTags(folder: string): Promise<TagsRead<{ hidden: HiddenTags[] }>> {
  return plainDeep(await reading(folder, copy => ({ hidden: hiddenTags(copy) }), true))
}

async function reading<Read extends object>(
  folder: string,
  read: (copy: TagCopy | null, root: string) => Read,
  fresh = false,
): Promise<TagsRead<Read>> {
  const project = tagsRoot(folder)
  if (!project.ok) return project
  const here = await tagCopyHere(project, fresh)
  await pause()
  return here.ok ? { ...here, ...read(readCopy(project.root), project.root) } : here
}

/** Tests whether a folder of the project is there. */
function folderHere(root: string): (path: string) => boolean {
  return path => isFolder(join(root, path))
}

/** Makes sure that a project's tags can be read here, and are young unless the vault can't be asked. */
async function tagCopyHere({ root, id }: HostedProject, force = false): Promise<TagsRead<object>> {
  const io = tagIO(root, id)
  const copy = readCopy(root)
  // That nothing is tagged is asked again: it is soon said, and soon untrue.
  const isYoung =
    copy && !force && copy.files.length + copy.folders.length > 0 && isRecent(copy.fetchedAt, TAGS_FRESH_MS)
  const { error } = isYoung ? {} : await readAnew(io, force || !copy?.fetchedAt)
  // The copy may stand on another save by now, also while the vault can't be asked.
  await placeKept(io, localFiles(root)).catch(() => {})
  const kept = readCopy(root)
  if (!kept) return refused(error ?? 'the tags could not be read')
  if (!error) return { ok: true }
  const isClosed = error === NOT_OPEN || mintRefused(id)
  return { ok: true, offline: { fetchedAt: kept.fetchedAt || (kept.writtenAt ?? 0), ...(isClosed && { isClosed }) } }
}

type Reading = { at: number; done: Promise<{ error?: string }> }

/** The last reading of each project's tags from the vault. */
const readings = new Map<string, Reading>()

/** Unless it is to be a new one, a reading serves everybody for a minute, also one that failed: a vault may be silent for long. */
function readAnew(io: TagIO, isNew: boolean): Reading['done'] {
  const last = readings.get(io.root)
  if (last && !isNew && isRecent(last.at, TAGS_FRESH_MS)) return last.done
  const done = refreshTags(io, localFiles(io.root)).catch((error: Error) => ({ error: error.message }))
  readings.set(io.root, { at: Date.now(), done })
  return done
}

/** Brings the tags of a project up to date now. */
export async function refreshProjectTags(folder: string): Promise<Refreshed | Refused> {
  const project = tagsRoot(folder)
  if (!project.ok) return project
  return refreshTags(tagIO(project.root, project.id), localFiles(project.root))
}

export function resetForTests(): void {
  readings.clear()
}

type FolderTest = (path: string) => boolean
type Counted = { files: number; folders: number }
export type TagCount = Counted & { tag: string }
type ParentCount = Counted & { parent: string; tags: (TagCount & { parents: string[] })[] }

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
function taggedHere(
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
