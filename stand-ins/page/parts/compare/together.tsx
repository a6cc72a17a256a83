/*
 * Draws the merged text of a clash, with a choice at each place where both changed the same.
 * Together starts the reading with readTogether but takes the text from the shared signal read;
 * rowsOf turns its parts into rows, which are drawn as unchanged lines, as a marked line or as a
 * Choose. A choice goes out through choosePart and shows again through wordAt and left, so the
 * rows need not be built anew for it. While left holds a place, the main button leads to the next
 * one; after that it keeps the text.
 */
import { useEffect, useMemo, useRef } from 'preact/hooks'
import type { Clash } from '../../bridge.ts'
import { words } from '../../compare-texts.ts'
import { isProse } from '../../file-kinds.ts'
import type { Merged, Side } from '../../merge-texts.ts'
import { nameOf } from '../../paths.ts'
import { capital } from '../../people-names.ts'
import { type Choice, settling } from '../../state/clash.ts'
import {
  choosePart,
  keepText,
  left,
  mayBeBoth,
  type Place,
  places,
  read,
  readTogether,
  sought,
  together,
  toNext,
  type Word,
  wordAt,
} from '../../state/together.ts'
import { useAnswer } from '../../state/use-answer.ts'
import { ChosenFileHead } from '../chosen-file-head.tsx'
import { Ghosts } from '../loading-and-empty.tsx'
import { Refusal, Unread } from '../notes.tsx'
import { Lines, Mark } from './texts.tsx'

type Given = { clash: Clash; theirs: Choice; yours: Choice; heads: string[] }

/** A text that two people changed, with both changes in it, and a choice wherever they changed the same. */
export function Together({ clash, theirs, yours, heads }: Given) {
  const { path } = clash
  const { failed, slow, again } = useAnswer(() => readTogether(clash, theirs, yours), [clash])
  const both = read.value
  const rows = useMemo(() => rowsOf(both?.parts ?? []), [both])
  const text = useRef<HTMLElement>(null)
  // The dependency is only whether a text is there, so the focus moves when it appears and not
  // when one text takes the place of another.
  useEffect(() => text.current?.focus(), [both !== undefined])
  // The signal outlives this component: unless it is emptied here, the next clash would show this
  // text until its own is read.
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
            // At the very beginning or end no change lies on the outer side, so Lines need not
            // keep any lines in sight there.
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
          <button type="button" class="main" onClick={toNext}>
            Next place, {open} left
          </button>
        ) : (
          <button
            type="button"
            class="main"
            disabled={!both || isBusy}
            aria-busy={isBusy}
            onClick={() => keepText(path)}
          >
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
  // One deadline is shared by all parts, so a text with many changes does not get 1500 ms for each
  // of them.
  const end = performance.now() + MARKING_MS
  const rows: Row[] = []
  let line: Bit[] | undefined
  // A line in which somebody changed something becomes a row of its own; any other joins the run
  // of same lines before it, so that Lines can fold them as one. An undefined line means that none
  // was begun.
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
      // The first piece carries on the open line, and adds nothing if it is empty. After a break
      // even an empty piece counts, so blank lines stay: "a\n\nb" ends "a" and a blank line, and
      // leaves "b" open for the next part.
      if (at > 0 || text !== '') line = [...(line ?? []), { ...bit, text }]
    })
  }
  // Where a change left nothing, the old text is shown as gone; of any other change only the new
  // text is shown, with its new words marked.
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
  // Compared by identity, which works because rowsOf hands the place on uncopied. Only the first
  // open place shows the numbers of its keys.
  const isNext = left.value[0] === place
  useEffect(() => {
    if (sought.value.place !== place) return
    box.current?.scrollIntoView({ block: 'nearest' })
    // The line above has already scrolled as little as needed; focusing must not move the view
    // again.
    box.current?.querySelector('input')?.focus({ preventScroll: true })
  }, [sought.value])
  // Counted from 1. It also names the group of radio buttons, so that a choice at one place does
  // not clear the one at another.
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
  // Trimmed, so that breaks and blanks at the ends do not count as changes: "\n1.0" and "\n1.1"
  // are compared as "1.0" and "1.1". Where nothing stood before, every word would be new, so none
  // is marked.
  const pieces = useMemo(() => words(was.trim(), is.trim(), performance.now() + MARKING_MS).is, [was, is])
  return pieces.map(({ text, marked }, at) => (marked && was ? <Mark key={at} as="ins" text={text} by={by} /> : text))
}
