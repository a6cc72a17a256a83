import { diffArrays } from 'diff'
import { isProse } from './file-kinds.ts'

/** Whose a change is: the other person's, or one's own. */
export type Side = 'theirs' | 'yours'
/** A piece of both changes in one text: what neither touched, what one of them changed, or a place where they differ. */
export type Merged =
  { same: string } | { by: Side; was: string; is: string } | { was: string; theirs: string; yours: string }

/** The page stands still meanwhile. What is not compared by then counts as changed throughout. */
const TIME_MS = 1500
/** To find the sentences takes far longer the longer a text is, and nobody chooses among so many. */
const SENTENCES_MOST = 50_000

const TABLE = /\.[ct]sv$/i
/** Calendars and address books. */
const ENTRIES = /\.(ics|vcf)$/i

/**
 * Brings two changes of a text together, with the text that both began with, if that is known. Of prose, two people may have
 * changed different sentences of one line. In these texts a line's end stands before each line, the first one too, and none
 * at the end: so lines and sentences can follow each other in any order.
 */
export function mergeTexts(path: string, was: string | undefined, theirs: string, yours: string): Merged[] {
  const end = performance.now() + TIME_MS
  const hasEntries = ENTRIES.test(path)
  const unitsOf = (text: string) => (hasEntries ? entriesOf(linesOf(text)) : linesOf(text))
  const [one, other] = [unitsOf(theirs), unitsOf(yours)]
  const inBlocks = !isProse(path) && !TABLE.test(path) && !hasEntries
  // Without it, all that both have is taken for it: then nothing is lost that only one has.
  const merged = mergeUnits(
    was === undefined
      ? changesOf(one, other, end).flatMap(({ value, added, removed }) => (added || removed ? [] : value))
      : unitsOf(was),
    one,
    other,
    end,
    inBlocks,
  )
  if (!isProse(path)) return merged
  return merged.flatMap(part => {
    const isLong = 'theirs' in part && part.was.length + part.theirs.length + part.yours.length > SENTENCES_MOST
    if (!('theirs' in part) || isLong || performance.now() > end) return [part]
    return mergeUnits(sentencesOf(part.was), sentencesOf(part.theirs), sentencesOf(part.yours), end)
  })
}

const linesOf = (text: string): string[] => (text === '' ? [] : text.split(/(?=\r\n)|(?<!\r)(?=\n)/))

/** Each appointment or card in one piece: line by line, two of them would be mixed into a third. */
function entriesOf(lines: string[]): string[] {
  const entries: string[] = []
  let end: string | undefined
  for (const line of lines) {
    if (end) entries.push(entries.pop() + line)
    else entries.push(line)
    end ??= /(?<=^\s*BEGIN:)V(?!CALENDAR)\w+/i.exec(line)?.[0]
    if (end && line.trim().toUpperCase() === `END:${end.toUpperCase()}`) end = undefined
  }
  return entries
}

/** A stored text as it is merged: its lines end as those of one's own version do, unless it has both kinds itself. */
export function toMerge(stored: string, yours: string): string {
  const text = stored.replace(/^\ufeff/, '')
  if (text === '') return ''
  const end = endOf(yours)
  const lines = end === '\n' ? text.replace(/\r\n/g, end) : text.includes(end) ? text : text.replace(/\n/g, end)
  return end + lines.replace(/\r?\n$/, '')
}

/** What was merged, as it is stored: it begins and ends as one's own version does, unless it is wholly the other one. */
export function toStore(merged: string, theirs: string, yours: string): string {
  const same = [yours, theirs].find(text => toMerge(text, yours) === merged)
  if (same !== undefined) return same
  const [mark = ''] = yours.match(/^\ufeff/) ?? []
  const [last = ''] = yours.match(/\r?\n$/) ?? []
  return mark + merged.replace(/^\r?\n/, '') + last
}

const endOf = (text: string): string => (text.includes('\r\n') ? '\r\n' : '\n')

const SENTENCES = new Intl.Segmenter(undefined, { granularity: 'sentence' })
/** Each with the blanks before it. */
function sentencesOf(text: string): string[] {
  const sentences: string[] = []
  let start = 0
  for (const { index, segment } of SENTENCES.segment(text)) {
    const end = index + segment.trimEnd().length
    if (end === index) continue
    sentences.push(text.slice(start, end))
    start = end
  }
  return start < text.length ? [...sentences, text.slice(start)] : sentences
}

/** Units `start` to `end` of the first text, and what one of the sides has in their place. */
type Hunk = { by: Side; start: number; end: number; is: string[] }

function mergeUnits(was: string[], theirs: string[], yours: string[], end: number, inBlocks = false): Merged[] {
  // What is put between two units comes before what became of the second.
  const hunks = [...hunksOf('theirs', was, theirs, end), ...hunksOf('yours', was, yours, end)].sort(
    (a, b) => a.start - b.start || a.end - b.end,
  )
  const merged: Merged[] = []
  let done = 0
  while (hunks.length > 0) {
    const met = [hunks.shift()!]
    const { start } = met[0]!
    let { end } = met[0]!
    while (hunks[0] && (hunks[0].start < end || (start === end && hunks[0].end === start))) {
      end = Math.max(end, hunks[0].end)
      met.push(hunks.shift()!)
    }
    if (start > done) merged.push({ same: was.slice(done, start).join('') })
    merged.push(...whatMet(was, met, start, end, inBlocks))
    done = end
  }
  if (done < was.length) merged.push({ same: was.slice(done).join('') })
  return merged
}

function hunksOf(by: Side, was: string[], is: string[], end: number): Hunk[] {
  const hunks: Hunk[] = []
  let at = 0
  let hunk: Hunk | undefined
  for (const { value, added, removed } of changesOf(was, is, end)) {
    if (added || removed) {
      if (!hunk) hunks.push((hunk = { by, start: at, end: at, is: [] }))
      if (added) hunk.is = value
      else hunk.end = at + value.length
    } else hunk = undefined
    if (!added) at += value.length
  }
  return hunks
}

function changesOf(was: string[], is: string[], end: number): Change[] {
  return (
    diffArrays(was, is, { timeout: Math.max(1, (end - performance.now()) / 2) }) ?? [
      { value: was, removed: true },
      { value: is, added: true },
    ]
  )
}

type Change = { value: string[]; added?: boolean; removed?: boolean }

/** What became of the units from `start` to `end`, which only these changes touch. */
function whatMet(was: string[], met: Hunk[], start: number, end: number, inBlocks: boolean): Merged[] {
  const before = was.slice(start, end).join('')
  if (met.length === 1) return [{ by: met[0]!.by, was: before, is: met[0]!.is.join('') }]
  const of = (side: Side) => {
    let at = start
    const is = met
      .filter(({ by }) => by === side)
      .flatMap(hunk => {
        const before = was.slice(at, hunk.start)
        at = hunk.end
        return [...before, ...hunk.is]
      })
    return [...is, ...was.slice(at, end)]
  }
  const [theirs, yours] = [of('theirs'), of('yours')]
  // What both have is nothing to choose. But two functions that end alike each need an end of their own.
  const areTwo = inBlocks && start === end && theirs.join('') !== yours.join('')
  const many = areTwo ? 0 : Math.min(theirs.length, yours.length)
  let [first, last] = [0, 0]
  while (first < many && theirs[first] === yours[first]) first++
  while (last < many - first && theirs.at(-1 - last) === yours.at(-1 - last)) last++
  const same = (units: string[]): Merged[] => (units.length > 0 ? [{ same: units.join('') }] : [])
  const [one, other] = [theirs, yours].map(side => side.slice(first, side.length - last).join('')) as [string, string]
  const place = one === other ? [] : [{ was: before, theirs: one, yours: other }]
  return [...same(yours.slice(0, first)), ...place, ...same(yours.slice(yours.length - last))]
}
