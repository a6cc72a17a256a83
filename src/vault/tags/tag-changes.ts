import { byText } from '../../base/by-text.ts'
import type {
  ColourTarget,
  TagChanges,
  TagCopy,
  TaggedFile,
  TaggedFolder,
  TaggedSave,
  TagValue,
} from './tag-records.ts'
import { taggedIn } from './tags-told.ts'

/** A colour travels as a word of this form. */
const COLOUR_WORD = /^colour:(#[0-9a-f]{6})$/

/** The copy with the vault's changes made in it. */
export function applyChanges(copy: TagCopy, changes: TagChanges, version: number): TagCopy {
  const files = new Map<string, TaggedFile | null>()
  const folders = new Map<string, TaggedFolder | null>()
  const saves = new Map<string, TaggedSave | null>()
  const colours = { tag: { ...copy.colours.tag }, parent: { ...copy.colours.parent } }
  for (const [key, value] of changes) {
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

export function colourKey(target: ColourTarget): string {
  return 'tag' in target ? `tag:${target.tag}` : `parent:${target.parent}`
}
