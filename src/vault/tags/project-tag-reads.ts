import { join } from 'node:path'
import { isFolder } from '../../base/is-folder.ts'
import { pause } from '../../base/pause.ts'
import { plainDeep } from '../../base/plain-text.ts'
import { isRecent } from '../../base/recent.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { localFiles, localWalk } from '../never-share/local-walk.ts'
import { type HostedProject, tagsRoot } from '../projects/hosted-project.ts'
import { type FoundTags, filterTags, type TagQuery } from './find-tagged-files.ts'
import { placeKept } from './follow-moved-files.ts'
import { type HiddenTags, hiddenTags } from './live-tags.ts'
import { type Refreshed, refreshTags } from './refresh-tags.ts'
import { readCopy } from './tag-copy.ts'
import {
  type ParentCount,
  type PathTags,
  parentCounts,
  type TagCount,
  tagCounts,
  taggedHere,
  tagsOfPath,
} from './tag-counts.ts'
import { tagIO } from './tag-link.ts'
import type { TagCopy, TagIO } from './tag-records.ts'

/** A copy younger than this answers reads without a question to the vault. */
export const TAGS_FRESH_MS = 60_000

/** Makes sure that a project's tags can be read here, and are young unless the vault can't be asked. */
async function tagCopyHere({ root, id }: HostedProject, force = false): Promise<{ ok: true } | Refused> {
  const io = tagIO(root, id)
  const copy = readCopy(root)
  const isYoung = copy && !force && isRecent(copy.fetchedAt, TAGS_FRESH_MS)
  const { error } = isYoung ? {} : await readAnew(io, force || !copy?.fetchedAt)
  // The copy may stand on another save by now, also while the vault can't be asked.
  await placeKept(io, localFiles(root)).catch(() => {})
  return readCopy(root) ? { ok: true } : refused(error ?? 'the tags could not be read')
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

export async function filterProjectTags(
  folder: string,
  query: TagQuery,
  { fresh = false }: { fresh?: boolean } = {},
): Promise<{ ok: true; answer: FoundTags } | Refused> {
  const read = (copy: TagCopy | null, root: string) => ({
    answer: filterTags(copy, query, localWalk(root), folderHere(root)),
  })
  return plainDeep(await reading(folder, read, fresh))
}

export async function projectTagCounts(folder: string): Promise<{ ok: true; tags: TagCount[] } | Refused> {
  return plainDeep(await reading(folder, (copy, root) => ({ tags: tagCounts(copy, folderHere(root)) })))
}

export async function projectParentCounts(
  folder: string,
): Promise<{ ok: true; parents: ParentCount[]; bare: TagCount[] } | Refused> {
  return plainDeep(await reading(folder, (copy, root) => parentCounts(copy, folderHere(root))))
}

/** Everything that is tagged in a project's copy. */
export async function projectTagMarks(
  folder: string,
): Promise<({ ok: true } & ReturnType<typeof taggedHere>) | Refused> {
  return plainDeep(await reading(folder, (copy, root) => taggedHere(copy, folderHere(root))))
}

/** The tags of one file or folder. */
export async function pathTags(folder: string, path: string): Promise<({ ok: true } & PathTags) | Refused> {
  return plainDeep(await reading(folder, copy => tagsOfPath(copy, path)))
}

/** What was taken off a project's files and folders, or has ended. */
export async function projectHiddenTags(folder: string): Promise<{ ok: true; hidden: HiddenTags[] } | Refused> {
  return plainDeep(await reading(folder, copy => ({ hidden: hiddenTags(copy) }), true))
}

async function reading<Read extends object>(
  folder: string,
  read: (copy: TagCopy | null, root: string) => Read,
  fresh = false,
): Promise<({ ok: true } & Read) | Refused> {
  const project = tagsRoot(folder)
  if (!project.ok) return project
  const here = await tagCopyHere(project, fresh)
  await pause()
  return here.ok ? { ok: true, ...read(readCopy(project.root), project.root) } : here
}

/** Tests whether a folder of the project is there. */
function folderHere(root: string): (path: string) => boolean {
  return path => isFolder(join(root, path))
}

export function resetForTests(): void {
  readings.clear()
}
