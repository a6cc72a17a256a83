import { computed, signal } from '@preact/signals'
import { useEffect, useMemo, useRef } from 'preact/hooks'
import { type Clash, velloran } from '../../bridge.ts'
import { words } from '../../compare-texts.ts'
import { isProse } from '../../file-kinds.ts'
import { type Merged, mergeTexts, type Side, toMerge, toStore } from '../../merge-texts.ts'
import { nameOf, onDisk } from '../../paths.ts'
import { capital } from '../../people-names.ts'
import { action, messageOf } from '../../state/button-action.ts'
import { type Choice, settle, settling, together } from '../../state/clash.ts'
import { project } from '../../state/place.ts'
import { holdsBoth } from '../../state/typed-into-clash.ts'
import { contentOf, NOT_THERE, type Version } from '../../state/version-content.ts'
import { ChosenFileHead } from '../chosen-file-head.tsx'
import { Ghosts, useAnswer } from '../loading.tsx'
import { Refusal, Unread } from '../notes.tsx'
import { Lines, Mark } from './texts.tsx'

type Word = 'theirs' | 'yours' | 'both'
const WORDS: Word[] = ['theirs', 'yours', 'both']
/** A place where both changed the same. */
type Place = Extract<Merged, { theirs: string }>

type Both = {
  parts: Merged[]
  /** What lies on the file's path now, which both in one are to replace. */
  onPath: string
  /** Both versions as they are stored. */
  theirs: string
  yours: string
}

/** Both changes in one, as they were last read; nothing until then. */
export const read = signal<Both | undefined>()
const placesOf = ({ parts }: Both): Place[] => parts.filter(part => 'theirs' in part)
export const places = computed(() => (read.value ? placesOf(read.value) : []))
/** The place where the person last chose, or went to. */
const stood = signal(-1)
/** The place that is to come in sight, also if somebody has been there before. */
const sought = signal<{ place: Place | undefined }>({ place: undefined })
/** What was chosen in each file, by the place and the texts that meet there: it is still so after a look at another one. */
const chosen = signal<ReadonlyMap<string, Word>>(new Map())

const keyOf = (place: Place) => JSON.stringify([project.value, together.value, places.value.indexOf(place), place])
const wordAt = (place: Place): Word | undefined => chosen.value.get(keyOf(place))

/** The places that are open still, from where the person stands. */
export const left = computed(() => {
  const open = places.value.filter(place => !wordAt(place))
  const from = open.findIndex(place => places.value.indexOf(place) >= stood.value)
  return from < 0 ? open : [...open.slice(from), ...open.slice(0, from)]
})

/** Goes on to the next one; whoever stands at one that is open may leave it for later. */
function toNext(): void {
  const [first, second] = left.peek()
  const next = second && places.peek().indexOf(first!) === stood.peek() ? second : first
  if (next) stood.value = places.peek().indexOf(next)
  sought.value = { place: next }
}

/** Both can stay only where both left something. */
const mayBeBoth = ({ theirs, yours }: Place): boolean => theirs !== '' && yours !== ''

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

async function readTogether(clash: Clash, theirs: Choice, yours: Choice): Promise<void> {
  const both = await bothOf(clash, theirs, yours)
  // What is being kept lies on the path by then, and would be read as one of the two.
  if (together.peek() === clash.path && !settling.peek().has(clash.path)) read.value = both
}

/** In how many places somebody would have to choose. */
export const placesToChoose = async (clash: Clash, theirs: Choice, yours: Choice): Promise<number> =>
  placesOf(await bothOf(clash, theirs, yours)).length

/** Reads both versions, and what they began with. */
async function bothOf({ path, here, versions }: Clash, theirs: Choice, yours: Choice): Promise<Both> {
  const onPath = await velloran.readFile(onDisk(project.peek()!, path))
  // The one that lies on the path may have newer edits there, unless a terminal left marked lines.
  const isMarked = holdsBoth(onPath)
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
function resultOf({ parts, theirs, yours }: Both): string {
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
const keepText = action(async (path: string) => {
  const both = read.peek()
  if (!both || left.peek().length > 0) return undefined
  try {
    await velloran.writeFile(onDisk(project.peek()!, path), resultOf(both), both.onPath)
  } catch (error) {
    // Another try at once would keep a text that nobody has seen.
    return { ok: false, error: messageOf(error) }
  }
  // It stays in sight until it is the file.
  void settle([path], 'file').then(() => {
    if (together.peek() === path) together.value = undefined
  })
  return undefined
})

/** What the button at the end does: to the next open place, or the text is kept. */
export function goOn(): void {
  const path = together.peek()
  if (left.peek().length > 0) toNext()
  else if (path !== undefined && !settling.peek().has(path)) void keepText(path)
}

type Given = { clash: Clash; theirs: Choice; yours: Choice; heads: string[] }

/** A text that two people changed, with both changes in it, and a choice wherever they changed the same. */
export function Together({ clash, theirs, yours, heads }: Given) {
  const { path } = clash
  const { failed, slow, again } = useAnswer(() => readTogether(clash, theirs, yours), [clash])
  const both = read.value
  const rows = useMemo(() => rowsOf(both?.parts ?? []), [both])
  const text = useRef<HTMLElement>(null)
  useEffect(() => text.current?.focus(), [both !== undefined])
  useEffect(() => () => void (read.value = undefined), [])
  const isBusy = keepText.busy.value || settling.value.has(path)
  const open = left.value.length
  return (
    <section class="stage" aria-label={nameOf(path)}>
      <ChosenFileHead
        path={path}
        about={
          <>
            <b class="then">{heads[0]}</b> and <b class="now">{heads[1]}</b>, both in one text
          </>
        }
      />
      {failed && <Unread why={failed} again={again} />}
      {!both && !failed && (slow ? <Ghosts /> : <div class="grow" />)}
      {both && (
        <article
          class={isProse(path) ? 'doc view joined' : 'doc view joined code'}
          ref={text}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, and the keyboard must reach it
          tabIndex={0}
          aria-label="Both changes in one"
        >
          {rows.map((row, at) => {
            if ('place' in row) return <Choose key={at} place={row.place} heads={heads} />
            if ('line' in row) return <Line key={at} line={row.line} />
            return <Lines key={at} part={row} first={at === 0} last={at === rows.length - 1} inOne />
          })}
        </article>
      )}
      <Refusal of={keepText} />
      <div class="row foot">
        <button type="button" onClick={() => (together.value = undefined)}>
          Back to both versions
        </button>
        <span class="grow soft cut wide">Nothing is written before you keep it.</span>
        {open > 0 ? (
          <button type="button" class="main" onClick={goOn}>
            Next place, {open} left
          </button>
        ) : (
          <button type="button" class="main" disabled={!both || isBusy} aria-busy={isBusy} onClick={goOn}>
            {isBusy ? 'Keeping it' : 'Keep this text'}
          </button>
        )}
      </div>
    </section>
  )
}

/** A piece of a line, and who brought it in or took it out. */
type Bit = { text: string; by?: Side; isGone?: boolean }
type Row = { same: string[] } | { line: Bit[] } | { place: Place }

const MARKING_MS = 1500

/** The text line by line; a choice between two sentences stands between the beginning and the end of its line. */
function rowsOf(parts: Merged[]): Row[] {
  const end = performance.now() + MARKING_MS
  const rows: Row[] = []
  let line: Bit[] | undefined
  const endLine = () => {
    const last = rows.at(-1)
    const whole = line?.map(({ text }) => text).join('') ?? ''
    if (line?.some(({ by }) => by)) rows.push({ line })
    else if (line && last && 'same' in last) last.same.push(whole)
    else if (line) rows.push({ same: [whole] })
    line = undefined
  }
  const add = (bit: Bit) => {
    bit.text.split(/\r?\n/).forEach((text, at) => {
      if (at > 0) endLine()
      if (at > 0 || text !== '') line = [...(line ?? []), { ...bit, text }]
    })
  }
  for (const part of parts) {
    if ('same' in part) add({ text: part.same })
    else if ('theirs' in part) {
      endLine()
      rows.push({ place: part })
    } else if (part.is === '') add({ text: part.was, by: part.by, isGone: true })
    else for (const { text, marked } of words(part.was, part.is, end).is) add({ text, ...(marked && { by: part.by }) })
  }
  endLine()
  return rows
}

function Line({ line }: { line: Bit[] }) {
  return (
    <p>
      {line.map(({ text, by, isGone }, at) =>
        by ? <Mark key={at} as={isGone ? 'del' : 'ins'} text={text} by={by} /> : text,
      )}
    </p>
  )
}

/** One of the two texts of a place, or both. */
function Choose({ place, heads }: { place: Place; heads: string[] }) {
  const box = useRef<HTMLFieldSetElement>(null)
  const isNext = left.value[0] === place
  useEffect(() => {
    if (sought.value.place !== place) return
    box.current?.scrollIntoView({ block: 'nearest' })
    box.current?.querySelector('input')?.focus({ preventScroll: true })
  }, [sought.value])
  const at = places.value.indexOf(place) + 1
  const one = (word: Word, who: string, hue: string, key: number, text?: string) => (
    <label class={hue}>
      <input
        type="radio"
        name={`place ${at}`}
        checked={wordAt(place) === word}
        onChange={() => choosePart(place, word)}
      />
      <b>{capital(who)}</b>
      {text !== undefined && (
        <span>{text === '' ? 'nothing here' : <Marked was={place.was} is={text} by={word} />}</span>
      )}
      {isNext && <kbd>{key}</kbd>}
    </label>
  )
  return (
    <fieldset class="place" ref={box}>
      <legend class="hide">
        Place {at} of {places.value.length}
      </legend>
      {one('theirs', heads[0]!, 'then', 1, place.theirs)}
      {one('yours', heads[1]!, 'now', 2, place.yours)}
      {mayBeBoth(place) && one('both', 'Both', 'all', 3)}
    </fieldset>
  )
}

function Marked({ was, is, by }: { was: string; is: string; by: Word }) {
  const pieces = useMemo(() => words(was.trim(), is.trim(), performance.now() + MARKING_MS).is, [was, is])
  return pieces.map(({ text, marked }, at) => (marked && was ? <Mark key={at} as="ins" text={text} by={by} /> : text))
}
