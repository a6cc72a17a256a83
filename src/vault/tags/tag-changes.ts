import { byText } from '../../base/by-text.ts'
import type { ColourTarget, TagChanges, TagCopy, TagValue } from './tag-records.ts'
import { taggedIn } from './tags-told.ts'

/** A colour travels as a word of this form. */
export const COLOUR_WORD = /^colour:(#[0-9a-f]{6})$/

/** The copy with the vault's changes made in it. */
export function applyChanges(copy: TagCopy, changes: TagChanges, version: number): TagCopy {
  const files = new Map(copy.files.map(file => [file.id, file]))
  const folders = new Map(copy.folders.map(folder => [folder.path.toLowerCase(), folder]))
  const saves = new Map(copy.saves.map(save => [save.save, save]))
  const colours = { tag: { ...copy.colours.tag }, parent: { ...copy.colours.parent } }
  for (const [key, value] of changes) {
    const at = key.indexOf('/')
    const [kind, rest] = [key.slice(0, at), key.slice(at + 1)]
    if (kind === 'file') put(files, rest, value && { id: rest, path: value.path ?? '', ...taggedIn(value) })
    if (kind === 'folder') put(folders, rest, value && { path: value.path ?? rest, ...taggedIn(value) })
    if (kind === 'save') put(saves, rest, value && { save: rest, ...taggedIn(value) })
    if (kind === 'colour') putColour(colours, rest, value)
  }
  return {
    ...copy,
    version: Math.max(copy.version, version),
    ...sortedEntries({ files: [...files.values()], folders: [...folders.values()], saves: [...saves.values()] }),
    colours,
  }
}

export function sortedEntries<Entries extends Pick<TagCopy, 'files' | 'folders' | 'saves'>>(entries: Entries): Entries {
  return {
    ...entries,
    files: entries.files.sort((a, b) => byText(a.path, b.path)),
    folders: entries.folders.sort((a, b) => byText(a.path, b.path)),
    saves: entries.saves.sort((a, b) => byText(a.save, b.save)),
  }
}

function put<Entry>(entries: Map<string, Entry>, key: string, entry: Entry | null): void {
  if (entry) entries.set(key, entry)
  else entries.delete(key)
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
