import { asFields, asList, recordsWith, textsIn } from '../../base/json-of.ts'

/** Words filed under parent words. */
export type ParentedTags = {
  parents: string[]
  tags: string[]
  /** When the words go by themselves, in milliseconds since the epoch. */
  expires?: number
  /** Whether the writer named the parents, or they are those of the AI agent that wrote. */
  source?: 'declared' | 'detected'
  /** The group was taken off; it is kept for those who ask what was there. */
  removed?: unknown
}

export type Tagged = { tags: string[]; parented?: ParentedTags[] }

/** A tagged file: its words follow the file's id, wherever it lies. */
export type TaggedFile = Tagged & { id: string; path: string }
export type TaggedFolder = Tagged & { path: string }
export type TaggedSave = Tagged & { save: string }

export type TagColours = { tag: Record<string, string>; parent: Record<string, string> }

/** What a copy keeps of its project's tags, so that every read is answered from the disk. */
export type TagCopy = {
  v: 1
  /** The vault's mark of the answer this reflects; null after a change made here. */
  etag: string | null
  /** The vault's version of the project's tags that this reflects. */
  version: number
  fetchedAt: number
  files: TaggedFile[]
  folders: TaggedFolder[]
  saves: TaggedSave[]
  colours: TagColours
  /** Where the tagged files lie in this copy, worked out for one save and one version of the tags. */
  here: { revision: string; version: number; local: Record<string, string> }
  /** The newest version that the vault answered to a write of this machine, and when. */
  written?: number
  writtenAt?: number
}

/** A tagged thing, or the colour of a word, in the vault's list of changes; `by` is the AI agent that changed it last. */
export type TagValue = Tagged & { k?: string; key?: string; path?: string; by?: unknown }

/** What changed, in order: keys such as "file/<id>" or "colour/tag:<word>", each with what it holds now. */
export type TagChanges = [key: string, value: TagValue | null][]

/** One write of tags, as it waits on the disk and as the vault is sent it. */
export type TagCall = {
  /** Names the call, so that the vault makes it once however often it comes. */
  op: string
  paths: string[]
  /** The files' ids by path: the vault finds a file by it that was renamed meanwhile, and tags no other in its place. */
  ids?: Record<string, string>
  add: string[]
  remove: string[]
  parents?: string[]
  anyParent?: true
  clear?: true
  branch?: string
  set?: string[]
  source?: 'declared' | 'detected'
  expiresIn?: number
  agent?: object | true
  saves?: string[]
  colour?: ColourTarget
}

/** The word, or the parent word, that a colour is for. */
export type ColourTarget = { tag: string } | { parent: string }

export type TagItem = Tagged & { kind: 'file' | 'folder' | 'save' | 'colour'; id?: string; path?: string }

export type TagAnswer =
  | {
      ok: true
      changed: number
      renewed?: number
      items: TagItem[]
      /** What the vault does not know: a path, or "save:" and a save's id. */
      missing: string[]
      version?: number
      /** The vault was out of reach: the call waits on this machine's disk and lands when it can. */
      queued?: true
    }
  | { ok: false; error: string }

/** `defect`: the vault is there, and failed on it. */
export type BatchFailure = { error: string; unreachable?: true; defect?: boolean }

export type FetchedTags =
  | { status: 304 }
  | { status: 200; etag: string | null; body: WholeTags }
  | { status: 200; etag: string | null; changes: { since: number; version: number; changes: TagChanges } }
  | { status: 'error'; error: string }

export type WholeTags = Pick<TagCopy, 'version' | 'files' | 'folders' | 'saves' | 'colours'>

/** How the tags of one project reach the vault and the engine. */
export type TagIO = {
  root: string
  fetchCopy(etag: string | null, since: number | null): Promise<FetchedTags>
  postTagCalls(calls: TagCall[]): Promise<TagAnswer[] | BatchFailure>
  /** The engine's ids of files, by their path in the project. */
  fileIds(paths: readonly string[]): Promise<Map<string, string>>
  /** The copy's current save. */
  revision(): Promise<string | null>
  /** Asks the background service to send what waits; whether it took that on. */
  handoff?(): Promise<boolean>
}

// What the vault tells is kept and read again and again: an odd entry among the others would fail every read of them.

/** All tags of a project, as an answer holds them. */
export function wholeTags({ version, files, folders, saves, colours }: Record<string, unknown>): WholeTags {
  const { tag, parent } = asFields(colours)
  return {
    version: Number(version) || 0,
    files: recordsWith<{ id: string; path: string }>(files, 'id', 'path').map(file => ({
      id: file.id,
      path: file.path,
      ...taggedIn(file),
    })),
    folders: recordsWith<{ path: string }>(folders, 'path').map(folder => ({ path: folder.path, ...taggedIn(folder) })),
    saves: recordsWith<{ save: string }>(saves, 'save').map(save => ({ save: save.save, ...taggedIn(save) })),
    colours: { tag: asFields(tag), parent: asFields(parent) } as TagColours,
  }
}

/** What changed in them, as an answer or a ring holds it. */
export function changesIn(list: unknown): TagChanges {
  return asList(list).flatMap((change): TagChanges => {
    const [key, value] = asList(change)
    if (typeof key !== 'string') return []
    if (value === null) return [[key, null]]
    return recordsWith([value]).map(value => [key, withWords(value)])
  })
}

/** A tagged thing whose words are words. */
export function withWords<Thing extends object>(thing: Thing): Thing & Tagged {
  const { parented: _, ...rest } = thing as Thing & { parented?: unknown }
  return { ...(rest as Thing), ...taggedIn(thing) }
}

/** The words of a thing as an entry holds them: groups only when there are any. */
export function taggedIn(thing: object): Tagged {
  const { tags, parented } = asFields(thing)
  const groups = recordsWith<ParentedTags>(parented).map(group => ({
    ...group,
    parents: textsIn(group.parents),
    tags: textsIn(group.tags),
  }))
  return { tags: textsIn(tags), ...(groups.length > 0 && { parented: groups }) }
}
