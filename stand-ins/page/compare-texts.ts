import { diffLines, diffWordsWithSpace } from 'diff'

/** A piece of a line, marked when only that side has it. */
export type Piece = { text: string; marked?: boolean }
/** A line of both sides, or one that only one side has. */
export type Pair = { was?: Piece[]; is?: Piece[] }
export type Part = { same: string[] } | { changed: Pair[] }

/** The page stands still meanwhile. Lines that are left by then stay unpaired, or are marked whole. */
const TIME_MS = 1500

/** What became of a text, line by line and word by word. */
export function compareTexts(before: string, after: string): Part[] {
  const end = performance.now() + TIME_MS
  const found = diffLines(before, after, { timeout: TIME_MS / 2 })
  const changes = found ?? [
    { value: before, removed: true, added: false },
    { value: after, removed: false, added: true },
  ]
  const parts: Part[] = []
  for (let at = 0; at < changes.length; at++) {
    const change = changes[at]!
    if (!change.removed && !change.added) {
      parts.push({ same: linesOf(change.value) })
      continue
    }
    const next = changes[at + 1]
    const isPair = change.removed && next?.added
    const was = change.removed ? linesOf(change.value) : []
    const is = change.added ? linesOf(change.value) : isPair ? linesOf(next.value) : []
    if (isPair) at++
    parts.push({ changed: paired(was, is, end) })
  }
  return parts
}

const linesOf = (text: string): string[] => text.replace(/\r?\n$/, '').split(/\r?\n/)

/** Puts each old line beside the new one that it became; the others stand alone. */
function paired(was: string[], is: string[], end: number): Pair[] {
  const pairs: Pair[] = []
  let next = 0
  for (const old of was) {
    const ahead = performance.now() < end ? is.slice(next, next + LOOK_AHEAD) : []
    const found = ahead.findIndex(line => alike(old, line))
    if (found < 0) {
      pairs.push({ was: [{ text: old, marked: true }] })
      continue
    }
    for (const line of ahead.slice(0, found)) pairs.push({ is: [{ text: line, marked: true }] })
    pairs.push(words(old, ahead[found]!, end))
    next += found + 1
  }
  for (const line of is.slice(next)) pairs.push({ is: [{ text: line, marked: true }] })
  return pairs
}

const LOOK_AHEAD = 12

/** Whether one line may have become the other: a third of its words are in both. */
function alike(a: string, b: string): boolean {
  if (a === b) return true
  const [fewer, more] = [a, b].map(line => wordsIn(line.toLowerCase())).sort((x, y) => x.length - y.length)
  const known = new Set(more)
  return fewer!.filter(word => known.has(word)).length * 3 > more!.length
}

/** Chinese, Japanese, Thai and their neighbours write without blanks. */
const WITHOUT_BLANKS = /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Thai}\p{sc=Laoo}\p{sc=Khmr}\p{sc=Mymr}]/u
const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })

function wordsIn(line: string): string[] {
  if (!WITHOUT_BLANKS.test(line)) return line.match(/[\p{L}\p{N}]+/gu) ?? []
  return Array.from(segmenter.segment(line)).flatMap(({ segment, isWordLike }) => (isWordLike ? segment : []))
}

/** One line before and after, with the words marked that changed; it takes until `end` at most. */
export function words(old: string, line: string, end: number): Required<Pair> {
  const timeout = Math.max(1, end - performance.now())
  const pieces = diffWordsWithSpace(old, line, { timeout })
  if (!pieces) return { was: [{ text: old, marked: true }], is: [{ text: line, marked: true }] }
  const isMarked = pieces.map(
    ({ value, added, removed }, at) =>
      added || removed || (value.trim().length <= ISLAND && at > 0 && at < pieces.length - 1),
  )
  const side = (other: 'added' | 'removed') => {
    const shown: Piece[] = []
    pieces.forEach((piece, at) => {
      if (piece[other]) return
      const last = shown.at(-1)
      if (last && !last.marked === !isMarked[at]) last.text += piece.value
      else shown.push({ text: piece.value, ...(isMarked[at] && { marked: true }) })
    })
    return shown
  }
  return { was: side('added'), is: side('removed') }
}

/** A word this short between two changes reads better as a part of them. */
const ISLAND = 5

/** Both sides of a line as one text: what only one has stands where it stood there. */
export function inOne({ was = [], is = [] }: Pair): { text: string; only?: 'was' | 'is' }[] {
  const [old, next] = [was, is].map(pieces => pieces.map(piece => ({ ...piece }))) as [Piece[], Piece[]]
  const shown: ReturnType<typeof inOne> = []
  while (old[0] || next[0]) {
    const [left, right] = [old[0], next[0]]
    if (left?.marked) shown.push({ text: old.shift()!.text, only: 'was' })
    else if (right?.marked) shown.push({ text: next.shift()!.text, only: 'is' })
    else {
      // What is unmarked is the same on both sides, though not in the same pieces.
      const many = Math.min(left?.text.length ?? Infinity, right?.text.length ?? Infinity)
      shown.push({ text: (right ?? left)!.text.slice(0, many) })
      for (const pieces of [old, next]) {
        if (pieces[0]) pieces[0].text = pieces[0].text.slice(many)
        if (pieces[0]?.text === '') pieces.shift()
      }
    }
  }
  return shown
}

/** How many places changed. */
export const placesIn = (parts: Part[]): number => parts.filter(part => 'changed' in part).length
