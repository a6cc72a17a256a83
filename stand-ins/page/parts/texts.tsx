/*
 * Shows two texts either side by side or merged into one column, by the chosen way or because the
 * window is narrow. compareTexts cuts them into parts, which are either equal lines or changed
 * pairs. Lines folds long equal stretches, and Changed hands a pair to Marked for each side, or to
 * Both where the two are merged.
 */
import { useMemo, useState } from 'preact/hooks'
import { compareTexts, type Pair, type Part, type Piece } from '../compare-texts.ts'
import { isProse } from '../paths.ts'
import { isNarrow } from '../state/narrow.ts'
import { count } from '../words.ts'
import { type Side, SideName } from './side.tsx'
import { textWay } from './ways.tsx'

type Given = { path: string; earlier: string; later: string; sides: { earlier: Side; later: Side } }

/** Lines of both sides that stand around a change. */
const AROUND = 2
/**
 * Limits how much is drawn at once. The button multiplies it by four: 200, then 800, then 3200.
 */
const PARTS_AT_FIRST = 200

/** One text before and after, with the words marked that changed. */
export function Texts({ path, earlier, later, sides }: Given) {
  const parts = useMemo(() => compareTexts(earlier, later), [earlier, later])
  const [most, setMost] = useState(PARTS_AT_FIRST)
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
      {parts.slice(0, most).map((part, at) => (
        <Lines key={at} part={part} first={at === 0} last={at === parts.length - 1} inOne={inOne} />
      ))}
      {parts.length > most && (
        <button type="button" class="same" onClick={() => setMost(most * 4)}>
          {count(parts.length - most, 'more place')}
        </button>
      )}
    </article>
  )
}

function Lines({ part, first, last, inOne }: { part: Part; first: boolean; last: boolean; inOne: boolean }) {
  const [isOpen, open] = useState(false)
  if ('changed' in part) return part.changed.map((pair, at) => <Changed key={at} pair={pair} inOne={inOne} />)
  const { same } = part
  const head = first ? 0 : AROUND
  // Context is needed only next to a change, so the outer end of the first and the last part gets
  // none. With a tail of 0 the last slice below starts at the length and is empty; a slice from -0
  // would give all lines.
  const tail = last ? 0 : AROUND
  // Ten equal lines between two changes leave 10 - 2 - 2 = 6 to fold. Of five just one would be
  // hidden, and the button would take the place of that line, so all are shown.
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

/**
 * Side by side, an equal line fills both columns. The second copy is kept from screen readers,
 * which would else read it twice.
 */
function Same({ line, inOne }: { line: string; inOne: boolean }) {
  return (
    <>
      <p>{line}</p>
      {!inOne && <p aria-hidden="true">{line}</p>}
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
  // Both paragraphs are drawn even if one side has no such line. The empty one holds its column,
  // so that what follows stays level.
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
  return pieces.map(({ text, marked }, at) => (marked ? <Tag key={at}>{text}</Tag> : text))
}

/** Old and new words of a line in one: both sides share what stands between the marked pieces. */
export function Both({ pair: { was, is } }: { pair: Pair }) {
  // A line that was added or removed as a whole has one side, and there is nothing to merge.
  if (!was || !is) return <Marked pieces={was ?? is} as={was ? 'del' : 'ins'} />
  // Copies, because shift empties them, and the pair is still needed for the next drawing.
  const [old, next] = [[...was], [...is]]
  const shown = []
  while (old.length > 0 || next.length > 0) {
    if (old[0]?.marked) shown.push(<del>{old.shift()!.text}</del>)
    if (next[0]?.marked) shown.push(<ins>{next.shift()!.text}</ins>)
    // With "a ", [red], " hat" before and "a ", [blue], " hat" after, the shared "a " is taken
    // from both and shown once, then red and blue follow, then " hat". This needs the unmarked
    // pieces to come in the same order on both sides.
    if (!old[0]?.marked && !next[0]?.marked) {
      old.shift()
      shown.push(next.shift()?.text)
    }
  }
  return <>{shown}</>
}
