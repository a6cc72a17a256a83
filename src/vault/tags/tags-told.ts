import { asFields, asList, recordsWith, textsIn } from '../../base/json-of.ts'
import type { ParentedTags, TagChanges, TagColours, Tagged, WholeTags } from './tag-records.ts'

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
