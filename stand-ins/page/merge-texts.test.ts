/*
 * Merges two changes of a text and checks what comes out as shared, as one side's change or as a
 * place to choose. The table writes texts with strokes for line starts, and `told` puts the merged
 * parts into the same notation, so that strings can be compared. Later cases with stored texts go
 * through `toMerge`, `mergeTexts` and `toStore`, and have to match to the byte.
 */
import { expect, test } from 'vitest'
import { type Merged, mergeTexts, toMerge, toStore } from './merge-texts.ts'

/** A text whose lines stand behind strokes. */
const text = (lines: string) => lines.replace(/ ?\| ?/g, '\n')

/** What one of them changed, in brackets, and what both changed, in braces. */
const told = (parts: Merged[]) =>
  parts
    .map(part => {
      if ('same' in part) return part.same
      return 'by' in part ? `[${part.by}${part.is}]` : `{${part.theirs} or${part.yours}}`
    })
    .join('')

// Changes that only touch stay apart: in the second row theirs replaces units 0 to 1 and yours 1
// to 2, so neither reaches into the other. In the third both replace 1 to 2, and that is a place
// to choose.
test.each([
  ['other lines', '|sea|boots|dogs', '|sun|boots|dogs', '|sea|boots|cats', '[theirs|sun]|boots[yours|cats]'],
  ['neighbouring lines', '|sea|boots|dogs', '|sun|boots|dogs', '|sea|gloves|dogs', '[theirs|sun][yours|gloves]|dogs'],
  ['the same line', '|sea|dogs', '|sea|cats', '|sea|bikes', '|sea{|cats or|bikes}'],
  ['the same, alike', '|sea|boots', '|boots', '|boots', '|boots'],
  ['a line that the other took out', '|sea|boots', '|sea', '|sea|gloves', '|sea{ or|gloves}'],
  ['lines added at one place', '|a', '|a|b', '|a|c', '|a{|b or|c}'],
  ['lines of which some are alike', '|a', '|b|c|d', '|b|x|d', '|b{|c or|x}|d'],
  ['two sentences of one line', '|One. Two.', '|Un. Two.', '|One. Deux.', '[theirs|Un.][yours Deux.]'],
  ['a line, each with a sentence more', '|One.', '|One. Two.', '|One. Three.', '|One.{ Two. or Three.}'],
  ['texts that began apart', undefined, '|a|b|c', '|a|c|d', '|a[theirs|b]|c[yours|d]'],
])('two changes of %s', (_, was, theirs, yours, both) => {
  // An unknown beginning stays undefined here. The merge then starts from what both sides share:
  // "a" and "c" in the last row, which makes "b" an addition of theirs and "d" one of yours.
  expect(told(mergeTexts('tides.md', was && text(was), text(theirs), text(yours)))).toBe(text(both))
})

test('two people each add an appointment at one place of a calendar, and one changes the next: all stay whole', () => {
  const calendar = (...events: string[]) => {
    const lines = events.map(name => `|BEGIN:VEVENT|DTSTART:2027${name.replace(' ', '|SUMMARY:')}|END:VEVENT`)
    return text(`|BEGIN:VCALENDAR${lines.join('')}|END:VCALENDAR`)
  }
  const was = calendar('0105 Swim', '0210 Run')
  const theirs = calendar('0105 Swim', '0110 Row', '0210 Run')
  // Row is put in at unit 2, which takes up no unit, while Ski and the longer Run replace units 2
  // to 3. The two do not meet, and the one that takes up nothing comes first.
  const parts = mergeTexts('club.ics', was, theirs, calendar('0105 Swim', '0110 Ski', '0210 Run far'))
  const both = parts.map(part => ('same' in part ? part.same : 'by' in part ? part.is : part.theirs + part.yours))
  expect(both.join('')).toBe(calendar('0105 Swim', '0110 Row', '0110 Ski', '0210 Run far'))
})

test('a line of a program stays whole', () => {
  // Only prose is split into sentences, so here two changes of one line remain a choice between
  // whole lines.
  const both = mergeTexts('tides.py', '\na = 1. b = 2.', '\na = 3. b = 2.', '\na = 1. b = 4.')
  expect(told(both)).toBe('{\na = 3. b = 2. or\na = 1. b = 4.}')
})

test('whoever takes one side everywhere has that side to the last byte, whatever both did and however lines end', () => {
  let seed = 7
  // The fixed seed gives the same rounds on each run, so a failure can be repeated. Results go
  // from 0 to `most`, both included.
  const upTo = (most: number) => (seed = (seed * 48271) % 2147483647) % (most + 1)
  const oneOf = (words: string[]) => words[upTo(words.length - 1)]!
  const ends = ['\n', '\r\n', '\r', '\u2028', '\u2029', '\u0085', '\v', '\f']
  const piece = () => oneOf(['One.', ' Two.', '\t', '\ufeff', '\0', '🦆', '', ...ends])
  const edited = (pieces: string[]) => {
    const next = [...pieces]
    // Each edit takes out one piece or none, and puts in one or none, as `slice(1)` leaves nothing
    // of a list of one.
    for (let edits = upTo(3); edits > 0; edits--) next.splice(upTo(next.length), upTo(1), ...[piece()].slice(upTo(1)))
    return next.join('')
  }
  for (let round = 0; round < 5000; round++) {
    const was = Array.from({ length: upTo(12) }, piece)
    const end = oneOf(ends)
    const sides = { theirs: edited(was), yours: edited(was).replaceAll('\n', end) }
    const lines = (text: string) => toMerge(text, sides.yours)
    // Where only the ends of lines differ, there is nothing to take.
    if (lines(sides.theirs) === lines(sides.yours)) continue
    const before = upTo(3) ? lines(was.join('')) : undefined
    const parts = mergeTexts(upTo(1) ? 'a.md' : 'a.py', before, lines(sides.theirs), lines(sides.yours))
    for (const side of ['theirs', 'yours'] as const) {
      const taken = parts.map(part => {
        if ('same' in part) return part.same
        return 'by' in part ? (part.by === side ? part.is : part.was) : part[side]
      })
      // `toStore` knows a whole side again by its merged form, and returns the stored text itself.
      // So a mark at the beginning and a last line end come back, though `toMerge` had cut them
      // off.
      expect(toStore(taken.join(''), sides.theirs, sides.yours)).toBe(sides[side])
    }
  }
})

test('two rules of a style that were added at one place each keep their end', () => {
  const [theirs, yours] = ['\nb {\n  top: 0\n}', '\ni {\n  top: 1\n}']
  // Both rules end in the same line with a brace. If that were shared, taking both rules would
  // leave one brace for two.
  expect(mergeTexts('a.css', '\na', `\na${theirs}`, `\na${yours}`)).toEqual([
    { same: '\na' },
    { was: '', theirs, yours },
  ])
})

test('a line that ends otherwise within a cell stays so', () => {
  const [was, theirs, yours] = ['a,"1\n2"\r\nb\r\nc\r\n', 'a,"1\n2"\r\nB\r\nc\r\n', 'a,"1\n2"\r\nb\r\nC\r\n']
  // Yours has "\r\n", and so does each text, so `toMerge` leaves the single "\n" within the quotes
  // alone.
  const [before, one, other] = [was, theirs, yours].map(text => toMerge(text, yours)) as [string, string, string]
  const both = mergeTexts('a.csv', before, one, other).map(part =>
    'same' in part ? part.same : 'by' in part && part.is,
  )
  expect(toStore(both.join(''), theirs, yours)).toBe('a,"1\n2"\r\nB\r\nC\r\n')
})

test('long texts that have nothing in common do not hold up the window', { timeout: 60_000 }, () => {
  const [was, theirs, yours] = ['a', 'b', 'c'].map(mark => Array.from({ length: 50_000 }, (_, at) => `\n${mark}${at}`))
  const parts = mergeTexts('a.md', was!.join(''), theirs!.join(''), yours!.join(''))
  expect(parts).toEqual([{ was: was!.join(''), theirs: theirs!.join(''), yours: yours!.join('') }])
})
