import { byText } from '../../base/texts.ts'
import { changeCopy, emptyCopy } from './tag-copy.ts'
import {
  type ColourTarget,
  type TagAnswer,
  type TagCall,
  type TagChanges,
  type TagCopy,
  type TaggedFile,
  type TaggedFolder,
  type TaggedSave,
  type TagItem,
  type TagValue,
  taggedIn,
} from './tag-records.ts'

/** A colour travels as a word of this form. */
const COLOUR_WORD = /^colour:(#[0-9a-f]{6})$/

/** The copy with the vault's changes made in it. */
export function applyChanges(copy: TagCopy, changes: TagChanges, version: number): TagCopy {
  const files = new Map<string, TaggedFile | null>()
  const folders = new Map<string, TaggedFolder | null>()
  const saves = new Map<string, TaggedSave | null>()
  const colours = { tag: { ...copy.colours.tag }, parent: { ...copy.colours.parent } }
  for (const [key, told] of changes) {
    const value = told && told.tags.length + (told.parented?.length ?? 0) > 0 ? told : null
    const at = key.indexOf('/')
    const [kind, rest] = [key.slice(0, at), key.slice(at + 1)]
    if (kind === 'file') files.set(rest, value && { id: rest, path: value.path ?? '', ...taggedIn(value) })
    if (kind === 'folder') folders.set(rest, value && { path: value.path ?? rest, ...taggedIn(value) })
    if (kind === 'save') saves.set(rest, value && { save: rest, ...taggedIn(value) })
    if (kind === 'colour') putColour(colours, rest, value)
  }
  return {
    ...copy,
    version: Math.max(copy.version, version),
    files: withChanged(copy.files, files, ({ id }) => id, byPath),
    folders: withChanged(copy.folders, folders, ({ path }) => path.toLowerCase(), byPath),
    saves: withChanged(copy.saves, saves, ({ save }) => save, bySave),
    colours,
  }
}

/** The ordered entries with those that changed, or came, in their places. */
function withChanged<Entry>(
  entries: Entry[],
  changed: ReadonlyMap<string, Entry | null>,
  keyOf: (entry: Entry) => string,
  order: (a: Entry, b: Entry) => number,
): Entry[] {
  if (changed.size === 0) return entries
  const fresh = [...changed.values()].filter(entry => entry !== null).sort(order)
  const all: Entry[] = []
  let next = 0
  for (const entry of entries) {
    if (changed.has(keyOf(entry))) continue
    while (next < fresh.length && order(fresh[next]!, entry) < 0) all.push(fresh[next++]!)
    all.push(entry)
  }
  return all.concat(fresh.slice(next))
}

const byPath = (a: { path: string }, b: { path: string }) => byText(a.path, b.path)
const bySave = (a: TaggedSave, b: TaggedSave) => byText(a.save, b.save)

export function sortedEntries<Entries extends Pick<TagCopy, 'files' | 'folders' | 'saves'>>(entries: Entries): Entries {
  return {
    ...entries,
    files: entries.files.sort(byPath),
    folders: entries.folders.sort(byPath),
    saves: entries.saves.sort(bySave),
  }
}

/** Sets or clears the colour of "tag:<word>" or "parent:<word>". */
function putColour(colours: TagCopy['colours'], key: string, value: TagValue | null): void {
  const at = key.indexOf(':')
  const kind = key.slice(0, Math.max(at, 0))
  const word = key.slice(at + 1)
  if (kind !== 'tag' && kind !== 'parent') return
  const colour = value?.tags.map(tag => COLOUR_WORD.exec(tag)?.[1]).find(Boolean)
  // A word may have the name of something that every object has.
  if (colour)
    Object.defineProperty(colours[kind], word, { value: colour, enumerable: true, configurable: true, writable: true })
  else delete colours[kind][word]
}

function colourKey(target: ColourTarget): string {
  return 'tag' in target ? `tag:${target.tag}` : `parent:${target.parent}`
}

/** Puts what a call changed among the kept tags. */
export function keepChangedTags(root: string, call: TagCall, answer: TagAnswer & { ok: true }): void {
  changeCopy(root, copy => withAnswer(copy ?? emptyCopy(), call, answer))
}

function withAnswer(copy: TagCopy, call: TagCall, { items, version = 0 }: TagAnswer & { ok: true }): TagCopy {
  const placed = items.flatMap(({ kind, id, path }) => (kind === 'file' && id && path ? [[id, path] as const] : []))
  const isNews = placed.some(([id, path]) => copy.here.local[id] !== path)
  // The vault may have told of it already, and of what others changed after it.
  const isTold = version > 0 && version <= copy.version
  const changes = isTold ? [] : items.flatMap(item => changeOf(item, call))
  const { written = 0 } = copy
  return {
    ...applyChanges(copy, changes, copy.version),
    etag: null,
    // Another process took a later answer in before this one: the next read asks the vault which of them holds.
    fetchedAt: version > 0 && version < written ? 0 : copy.fetchedAt,
    ...(isNews && { here: { ...copy.here, local: { ...copy.here.local, ...Object.fromEntries(placed) } } }),
    written: Math.max(written, version),
    writtenAt: Date.now(),
  }
}

/** A thing as it is after a call, as the vault's own list of changes would tell it. */
function changeOf(item: TagItem, { colour }: TagCall): TagChanges {
  const { kind, id, path, tags, parented } = item
  if (kind === 'colour') return colour ? [[`colour/${colourKey(colour)}`, item]] : []
  const key = kind === 'folder' ? path?.toLowerCase() : id
  return key ? [[`${kind}/${key}`, tags.length > 0 || parented?.length ? item : null]] : []
}
