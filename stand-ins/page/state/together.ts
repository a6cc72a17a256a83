import { computed, signal } from '@preact/signals'
import { type Clash, velloran } from '../bridge.ts'
import { type Merged, mergeTexts, toMerge, toStore } from '../merge-texts.ts'
import { onDisk } from '../paths.ts'
import { action, messageOf } from './button-action.ts'
import { type Choice, settle, settling } from './clash.ts'
import { project } from './place.ts'
import { contentOf, NOT_THERE, type Version } from './version-content.ts'

/** The file in two versions that is shown with both changes in one text. */
export const together = signal<string | undefined>()

export type Word = 'theirs' | 'yours' | 'both'
const WORDS: Word[] = ['theirs', 'yours', 'both']
/** A place where both changed the same. */
export type Place = Extract<Merged, { theirs: string }>

type Together = {
  parts: Merged[]
  /** What lies on the file's path now, which both in one are to replace. */
  onPath: string
  /** Both versions as they are stored. */
  theirs: string
  yours: string
}

/** Both changes in one, as they were last read; nothing until then. */
export const read = signal<Together | undefined>()
const placesOf = ({ parts }: Together): Place[] => parts.filter(part => 'theirs' in part)
export const places = computed(() => (read.value ? placesOf(read.value) : []))
/** The place where the person last chose, or went to. */
const stood = signal(-1)
/** The place that is to come in sight, also if somebody has been there before. */
export const sought = signal<{ place: Place | undefined }>({ place: undefined })
/** What was chosen in each file, by the place and the texts that meet there: it is still so after a look at another one. */
const chosen = signal<ReadonlyMap<string, Word>>(new Map())

const keyOf = (place: Place) => JSON.stringify([project.value, together.value, places.value.indexOf(place), place])
export const wordAt = (place: Place): Word | undefined => chosen.value.get(keyOf(place))

/** The places that are open still, from where the person stands. */
export const left = computed(() => {
  const open = places.value.filter(place => !wordAt(place))
  const from = open.findIndex(place => places.value.indexOf(place) >= stood.value)
  return from < 0 ? open : [...open.slice(from), ...open.slice(0, from)]
})

/** Goes on to the next one; whoever stands at one that is open may leave it for later. */
export function toNext(): void {
  const [first, second] = left.peek()
  const next = second && places.peek().indexOf(first!) === stood.peek() ? second : first
  if (next) stood.value = places.peek().indexOf(next)
  sought.value = { place: next }
}

/** Both can stay only where both left something. */
export const mayBeBoth = ({ theirs, yours }: Place): boolean => theirs !== '' && yours !== ''

export function choosePart(place: Place, word: Word): void {
  stood.value = places.peek().indexOf(place)
  chosen.value = new Map(chosen.peek()).set(keyOf(place), word)
}

/** What the keys 1, 2 and 3 choose, at the next open place. */
export function chooseNumber(number: number): void {
  const [place] = left.peek()
  const word = WORDS[number - 1]!
  if (!place || (word === 'both' && !mayBeBoth(place))) return
  choosePart(place, word)
  sought.value = { place: left.peek()[0] }
}

export async function readTogether(clash: Clash, theirs: Choice, yours: Choice): Promise<void> {
  const both = await bothOf(clash, theirs, yours)
  // What is being kept lies on the path by then, and would be read as one of the two.
  if (together.peek() === clash.path && !settling.peek().has(clash.path)) read.value = both
}

/** In how many places somebody would have to choose. */
export const placesToChoose = async (clash: Clash, theirs: Choice, yours: Choice): Promise<number> =>
  placesOf(await bothOf(clash, theirs, yours)).length

/** Reads both versions, and what they began with. */
async function bothOf({ path, here, versions }: Clash, theirs: Choice, yours: Choice): Promise<Together> {
  const onPath = await velloran.readFile(onDisk(project.peek()!, path))
  // The one that lies on the path may have newer edits there, unless a terminal left marked lines.
  const isMarked = /^<{7} /m.test(onPath)
  const of = ({ by = 'kept', of: version }: Choice) => (by === here && !isMarked ? onPath : textOf(version!))
  const base = versions[0]!.base
  const [one, other, was] = await Promise.all([
    of(theirs),
    of(yours),
    base && textOf({ path, save: base }).catch(ifNew),
  ])
  if ([one, other].some(text => text.includes('\ufffd'))) throw new Error('their letters are stored in an older way')
  const lines = (text: string) => toMerge(text, other)
  return { parts: mergeTexts(path, was && lines(was), lines(one), lines(other)), onPath, theirs: one, yours: other }
}

async function textOf(version: Version): Promise<string> {
  const content = await contentOf(version)
  // As it is stored, since the result is stored so, too.
  if (content.kind === 'text') return velloran.readFile(content.place)
  throw new Error('one of them is no text')
}

/** Both may have made the file. */
function ifNew(error: Error): undefined {
  if (error.message !== NOT_THERE) throw error
}

/** Both changes in one, as it was chosen. */
function resultOf({ parts, theirs, yours }: Together): string {
  const text = parts
    .map(part => {
      if ('same' in part) return part.same
      if ('by' in part) return part.is
      const word = chosen.peek().get(keyOf(part))
      return word === 'both' ? part.theirs + part.yours : part[word!]
    })
    .join('')
  return toStore(text, theirs, yours)
}

/** Puts the text in the file's place, and settles the clash with it. */
export const keepText = action(async (path: string) => {
  const both = read.peek()
  if (!both || left.peek().length > 0) return undefined
  try {
    await velloran.writeFile(onDisk(project.peek()!, path), resultOf(both), both.onPath)
  } catch (error) {
    // Another try at once would keep a text that nobody has seen.
    return { ok: false, error: messageOf(error) }
  }
  // It stays in sight until it is the file.
  void settle(path, 'file').then(() => {
    if (together.peek() === path) together.value = undefined
  })
  return undefined
})
