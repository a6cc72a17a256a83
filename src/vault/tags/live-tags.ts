import { byText } from '../../base/texts.ts'
import type { ParentedTags, TagCopy, Tagged, TaggedFile, TaggedFolder } from './tag-records.ts'

/** The time by which tags end. */
function tagNow(): number {
  const offset = Number(process.env.VELLORAN_TAG_CLOCK_MS)
  return Date.now() + (Number.isFinite(offset) ? offset : 0)
}

export function isPast({ removed, expires }: ParentedTags, now: number): boolean {
  return !!removed || (expires !== undefined && expires <= now)
}

/** What is tagged without the groups that are past; the same object when none is, null when no word is left. */
export function liveTagsOf<Entry extends Tagged>(entry: Entry, now: number): Entry | null {
  const { parented = [], ...plain } = entry
  const live = parented.filter(group => !isPast(group, now))
  if (entry.tags.length === 0 && live.length === 0) return null
  if (live.length === parented.length) return entry
  return (live.length > 0 ? { ...plain, parented: live } : plain) as Entry
}

/** One word of something tagged, with the parent words it is filed under. */
type TagRef = { tag: string; parents: string[]; expires?: number; source?: 'declared' | 'detected' }

export function tagRefsOf(entry: Tagged | null | undefined): TagRef[] {
  const plain = (entry?.tags ?? []).map((tag): TagRef => ({ tag, parents: [] }))
  const filed = (entry?.parented ?? []).flatMap(({ tags, parents, expires, source }) =>
    tags.map((tag): TagRef => ({ tag, parents, ...(expires !== undefined && { expires }), ...(source && { source }) })),
  )
  return [...plain, ...filed]
}

type Visible = { copy: TagCopy; from: number; until: number }

const visible = new WeakMap<TagCopy, Visible>()

/** The copy as reads see it, without what is past; worked out again only when the next group ends. */
export function visibleCopy(copy: TagCopy, now = tagNow()): TagCopy {
  const known = visible.get(copy)
  if (known && now >= known.from && now < known.until) return known.copy
  const files = liveOnes(copy.files, now)
  const folders = liveOnes(copy.folders, now)
  const same = files === copy.files && folders === copy.folders
  const seen = { copy: same ? copy : { ...copy, files, folders }, from: now, until: nextEnd(copy, now) }
  visible.set(copy, seen)
  return seen.copy
}

function liveOnes<Entry extends Tagged>(entries: Entry[], now: number): Entry[] {
  const live = entries.flatMap(entry => liveTagsOf(entry, now) ?? [])
  return live.length === entries.length && live.every((entry, index) => entry === entries[index]) ? entries : live
}

function nextEnd({ files, folders }: TagCopy, now: number): number {
  let next = Number.POSITIVE_INFINITY
  for (const entries of [files, folders])
    for (const { parented = [] } of entries)
      for (const { expires = 0 } of parented) if (expires > now && expires < next) next = expires
  return next
}

/** A group of words that was taken off a file or folder, or that ended. */
export type HiddenTags = ParentedTags & { kind: 'file' | 'folder'; path: string; id?: string }

export function hiddenTags(copy: TagCopy | null, now = tagNow()): HiddenTags[] {
  if (!copy) return []
  const past = ({ parented = [] }: Tagged) => parented.filter(group => isPast(group, now))
  const ofFile = (file: TaggedFile) =>
    past(file).map(group => hidden({ kind: 'file', path: copy.here.local[file.id] ?? file.path, id: file.id }, group))
  const ofFolder = (folder: TaggedFolder) =>
    past(folder).map(group => hidden({ kind: 'folder', path: folder.path }, group))
  return [...copy.files.flatMap(ofFile), ...copy.folders.flatMap(ofFolder)].sort(
    (a, b) => (b.expires ?? 0) - (a.expires ?? 0) || byText(a.path, b.path),
  )
}

function hidden(of: Pick<HiddenTags, 'kind' | 'path' | 'id'>, group: ParentedTags): HiddenTags {
  const { parents, tags, expires, source, removed } = group
  return {
    ...of,
    parents,
    tags,
    ...(expires !== undefined && { expires }),
    ...(source && { source }),
    ...(removed ? { removed } : {}),
  }
}
