import { words } from '../../base/json-of.ts'
import { isPast } from '../tags/live-tags.ts'
import type { ParentedTags, TagChanges, Tagged, TaggedFile, TaggedFolder } from '../tags/tag-records.ts'

/** What a file or folder is tagged with now. */
export type TagChange = {
  kind: 'file' | 'folder'
  path: string
  id?: string
  tags: string[]
  parented?: ParentedTags[]
  /** No word is left on it. */
  removed?: true
  /** The AI agent that alone changed it, by the key of its session. */
  by?: string
}

/** The tags since a version: the changes, or all of them when the vault does not remember that far back. */
export type TagsSince =
  | { version: number; changes: TagChanges }
  | { version: number; changes?: undefined; files: TaggedFile[]; folders: TaggedFolder[] }

/** The tags as this copy keeps them, and the version of the vault's that they reflect. */
export type KnownTags = {
  version: number
  files: (Tagged & { id?: string; path: string })[]
  folders: TaggedFolder[]
  /** Where files lie here, also some that have no words any more. */
  here?: { local: Record<string, string> }
}

/** One change for each file and folder, with what it holds in the end. */
export function changesTold(changes: TagChanges, known: KnownTags | null, now: number): TagChange[] {
  const last = new Map<string, { value: TagChanges[number][1]; by: string | undefined }>()
  for (const [key, value] of changes) {
    const before = last.get(key)
    const by = words(value?.by)
    last.delete(key)
    last.set(key, { value, by: before && before.by !== by ? undefined : by })
  }
  const paths = new Map(known?.files.map(({ id, path }) => [id, path]))
  return [...last].flatMap(([key, { value, by }]): TagChange[] => {
    const [, kind, rest] = /^(file|folder)\/(.*)$/s.exec(key) ?? []
    if (!kind || rest === undefined || value?.k === 'save' || value?.k === 'colour') return []
    const file = kind === 'file' ? { id: value?.key ?? rest } : {}
    const path = value?.path ?? paths.get(rest) ?? known?.here?.local[rest] ?? rest
    return [{ ...tagChange({ kind: kind as 'file', path, ...file }, value ?? { tags: [] }, now), ...(by && { by }) }]
  })
}

/** What differs between the tags that are known and all the tags there are now. */
export function differencesTold(
  all: Pick<KnownTags, 'files' | 'folders'>,
  known: KnownTags | null,
  now: number,
): TagChange[] {
  const before = new Map(known ? keyed(known) : [])
  const after = keyed(all)
  const seen = new Set(after.map(([key]) => key))
  const changed = after.filter(([key, { tagged }]) => {
    const old = before.get(key)
    return !old || !sameTags(liveOnly(old.tagged, now), liveOnly(tagged, now))
  })
  const gone = [...before].filter(([key]) => !seen.has(key))
  return [
    ...changed.map(([, { thing, tagged }]) => tagChange(thing, tagged, now)),
    ...gone.map(([, { thing }]) => tagChange(thing, { tags: [] }, now)),
  ]
}

type Thing = Pick<TagChange, 'kind' | 'path' | 'id'>
type Keyed = [key: string, held: { thing: Thing; tagged: Tagged }]

function keyed({ files, folders }: Pick<KnownTags, 'files' | 'folders'>): Keyed[] {
  return [
    ...files.map((tagged): Keyed => {
      const { id, path } = tagged
      return [`file:${id ?? path}`, { thing: { kind: 'file', path, ...(id && { id }) }, tagged }]
    }),
    ...folders.map((tagged): Keyed => {
      const { path } = tagged
      return [`folder:${path.toLowerCase()}`, { thing: { kind: 'folder', path }, tagged }]
    }),
  ]
}

function tagChange(thing: Thing, tagged: Tagged, now: number): TagChange {
  const { tags, parented } = liveOnly(tagged, now)
  const isBare = tags.length === 0 && !parented
  return { ...thing, tags, ...(parented && { parented }), ...(isBare && { removed: true }) }
}

function liveOnly({ tags, parented = [] }: Tagged, now: number): Tagged {
  const live = parented.filter(group => !isPast(group, now))
  return { tags: tags ?? [], ...(live.length > 0 && { parented: live }) }
}

/** Whether two things have the same words in the same groups and order. */
function sameTags(one: Partial<Tagged>, other: Partial<Tagged>): boolean {
  const text = ({ tags = [], parented = [] }: Partial<Tagged>) => JSON.stringify([tags, parented])
  return text(one) === text(other)
}
