/*
 * Joins history rows to the tags kept on disk for their saves. The kept copy is read once per call
 * and indexed by save; a row gains tags only where live ones remain, and otherwise comes back as
 * the same object.
 */
import { resolve } from 'node:path'
import type { SaveRow, SaveRowTag } from '../engine/history-records.ts'
import { liveTagsOf, tagRefsOf } from './live-tags.ts'
import { readSaves, type SavesKept } from './tag-copy.ts'
import type { TagColours, TaggedSave } from './tag-records.ts'

/** History rows with the words of their saves, in their colours. */
export async function withSaveTags(root: string, rows: SaveRow[]): Promise<SaveRow[]> {
  const kept = readSaves(resolve(root))
  if (!kept || kept.saves.length === 0) return rows
  const saves = savesOf(kept)
  const now = Date.now()
  return rows.map(row => {
    const entry = saves.get(row.signature?.toLowerCase())
    const live = entry && liveTagsOf(entry, now)
    return live ? { ...row, tags: tagRefsOf(live).map(ref => rowTag(ref, kept.colours)) } : row
  })
}

/**
 * Keyed by the copy object itself: a copy read anew gets its own index, while one changed in place
 * would keep its old one.
 */
const bySave = new WeakMap<SavesKept, Map<string, TaggedSave>>()

function savesOf(copy: SavesKept): Map<string, TaggedSave> {
  const known = bySave.get(copy)
  if (known) return known
  const made = new Map(copy.saves.map(entry => [entry.save, entry]))
  bySave.set(copy, made)
  return made
}

/** A word has its own colour, else that of its first parent that has one. */
function rowTag({ tag, parents }: SaveRowTag, colours: TagColours): SaveRowTag {
  // With no colour for the word and parents [a, b] where only b has one, b's is taken.
  const colour = colourOf(colours.tag, tag) ?? parents.map(parent => colourOf(colours.parent, parent)).find(Boolean)
  return { tag, parents, ...(colour && { colour }) }
}

export function colourOf(colours: Record<string, string>, word: string): string | undefined {
  // A word such as "constructor" must not find what every object inherits.
  return Object.hasOwn(colours, word) ? colours[word] : undefined
}
