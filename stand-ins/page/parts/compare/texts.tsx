import { useMemo, useState } from 'preact/hooks'
import { compareTexts, inOne, type Pair, type Part, type Piece } from '../../compare-texts.ts'
import { count } from '../../counts-and-sizes.ts'
import { isProse } from '../../file-kinds.ts'
import { isNarrow } from '../../state/look.ts'
import { type Side, SideName, textWay } from './compare-ways.tsx'

type Given = { path: string; earlier: string; later: string; sides: { earlier: Side; later: Side } }

/** Lines of both sides that stand around a change. */
const AROUND = 2
const LINES_AT_FIRST = 1000
/** What one line has beyond that is only counted: the browser would take long to break it. */
const LETTERS_MOST = 10_000

/** One text before and after, with the words marked that changed. */
export function Texts({ path, earlier, later, sides }: Given) {
  const parts = useMemo(() => compareTexts(earlier, later), [earlier, later])
  const [most, setMost] = useState(LINES_AT_FIRST)
  const { shown, left } = firstLines(parts, most)
  const inOne = textWay.value === 'one' || isNarrow.value
  const kind = isProse(path) ? '' : 'code'
  return (
    <article
      class={`doc view ${inOne ? 'one' : 'pairs'} ${kind}`}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, and the keyboard must reach it
      tabIndex={0}
      aria-label={inOne ? 'Both versions in one' : 'Both versions side by side'}
    >
      <SideName side={sides.earlier} hue="then" />
      <SideName side={sides.later} hue="now" />
      {shown.map((part, at) => (
        <Lines key={at} part={part} first={at === 0} last={at === parts.length - 1} inOne={inOne} />
      ))}
      {left > 0 && (
        <button type="button" class="same" onClick={() => setMost(most * 4)}>
          {count(left, 'more line')}
        </button>
      )}
    </article>
  )
}

/** Lines that are the same count as one: they are folded. */
function firstLines(parts: Part[], most: number): { shown: Part[]; left: number } {
  const shown: Part[] = []
  let lines = 0
  for (const part of parts) {
    const room = most - lines
    if (room > 0) shown.push('changed' in part ? { changed: part.changed.slice(0, room) } : part)
    lines += 'changed' in part ? part.changed.length : 1
  }
  return { shown, left: Math.max(0, lines - most) }
}

type LinesGiven = { part: Part; first: boolean; last: boolean; inOne: boolean }

/** Lines that changed, or those between that did not: of many, only the ones around a change are seen at first. */
export function Lines({ part, first, last, inOne }: LinesGiven) {
  const [isOpen, open] = useState(false)
  if ('changed' in part) return part.changed.map((pair, at) => <Changed key={at} pair={pair} inOne={inOne} />)
  const { same } = part
  const head = first ? 0 : AROUND
  const tail = last ? 0 : AROUND
  const hidden = same.length - head - tail
  const lines = (some: string[]) => some.map((line, at) => <Same key={at} line={line} inOne={inOne} />)
  if (isOpen || hidden < 2) return lines(same)
  return (
    <>
      {lines(same.slice(0, head))}
      <button type="button" class="same" onClick={() => open(true)}>
        {hidden.toLocaleString('en')} lines are the same
      </button>
      {lines(same.slice(same.length - tail))}
    </>
  )
}

function Same({ line, inOne }: { line: string; inOne: boolean }) {
  return (
    <>
      <p>{short(line)}</p>
      {!inOne && <p aria-hidden="true">{short(line)}</p>}
    </>
  )
}

function Changed({ pair, inOne }: { pair: Pair; inOne: boolean }) {
  if (inOne) {
    return (
      <p>
        <Both pair={pair} />
      </p>
    )
  }
  return (
    <>
      <p class={pair.was && 'was'}>
        <Marked pieces={pair.was} as="del" />
      </p>
      <p class={pair.is && 'is'}>
        <Marked pieces={pair.is} as="ins" />
      </p>
    </>
  )
}

function Marked({ pieces = [], as: Tag }: { pieces?: Piece[] | undefined; as: 'del' | 'ins' }) {
  return pieces.map(({ text, marked }, at) => (marked ? <Mark key={at} as={Tag} text={text} /> : short(text)))
}

/** The blanks around words are no part of what catches the eye, unless they are all that changed. */
export function Mark({ as: Tag, text, by }: { as: 'del' | 'ins'; text: string; by?: string }) {
  const words = text.trim() || text
  const start = text.indexOf(words)
  return (
    <>
      {text.slice(0, start)}
      <Tag class={words.trim() === '' ? `${by ?? ''} blank` : by}>{short(words)}</Tag>
      {text.slice(start + words.length)}
    </>
  )
}

const short = (text: string): string =>
  text.length > LETTERS_MOST
    ? `${text.slice(0, LETTERS_MOST)}… and ${count(text.length - LETTERS_MOST, 'more letter')}`
    : text

/** Old and new words of a line in one. */
export function Both({ pair }: { pair: Pair }) {
  return inOne(pair).map(({ text, only }, at) => {
    if (!only) return text
    return <Mark key={at} as={only === 'was' ? 'del' : 'ins'} text={text} />
  })
}

/**
 * A text in pieces, of which the browser lays out only those that are seen: one that is long, or a single line, would hold the
 * window up for minutes. A piece ends with a line, if it has one.
 */
export function LongText({ text }: { text: string }) {
  const pieces = text.match(/.{1,10000}(?:\n|$)|.{1,10000}/gsu) ?? []
  if (pieces.length < 2) return text
  return pieces.map((piece, at) => (
    <div key={at} class="long">
      {piece}
    </div>
  ))
}
