/*
 * Checks the comparison of two texts by turning its nested result into plain strings, so that an
 * expected value can be read at a glance. The table goes through lines, pairing and marked words;
 * two further tests cover both sides merged into one text, and input large enough to run into the
 * time limit.
 */
import { expect, test } from 'vitest'
import { compareTexts, inOne, type Piece } from './compare-texts.ts'

/** "= 2" for equal lines; marked words stand in brackets. */
function told(before: string, after: string): string[] {
  // A side that a pair lacks comes out as an empty string, so a line that was only added reads " >
  // [text]" and one only removed "[text] > ".
  const line = (pieces?: Piece[]) => pieces?.map(({ text, marked }) => (marked ? `[${text}]` : text)).join('')
  return compareTexts(before, after).flatMap(part =>
    'same' in part
      ? `= ${part.same.length}`
      : part.changed.map(({ was, is }) => `${line(was) ?? ''} > ${line(is) ?? ''}`),
  )
}

// In the third row "A new beginning." shares no word with the old line, while the line after it
// shares five of six, so the first stands alone and the second is paired.
test.each<[string, string, string, string[]]>([
  [
    'words within a line',
    'Waders come in September.\nLook for them.\n',
    'Waders come in August.\nLook for them.\n',
    ['Waders come in [September]. > Waders come in [August].', '= 1'],
  ],
  [
    'a short word between two changes as a part of them',
    'Its bill is long and curved, as said.\n',
    'Its bill is short and straight, as said.\n',
    ['Its bill is [long and curved], as said. > Its bill is [short and straight], as said.'],
  ],
  [
    'a line that came before one that was changed',
    'The heron stands in the water.\n',
    'A new beginning.\nThe heron waits in the water.\n',
    [' > [A new beginning.]', 'The heron [stands] in the water. > The heron [waits] in the water.'],
  ],
  [
    'words of a script without blanks',
    '日本の写真展は五月三日です。\n',
    '日本の写真展は五月七日です。\n',
    ['日本の写真展は五月[三]日です。 > 日本の写真展は五月[七]日です。'],
  ],
  [
    'a word in a chapter that is one line',
    `${'She rowed on. '.repeat(1000)}Then rain came.\n`,
    `${'She rowed on. '.repeat(1000)}Then snow came.\n`,
    [`${'She rowed on. '.repeat(1000)}Then [rain] came. > ${'She rowed on. '.repeat(1000)}Then [snow] came.`],
  ],
  ['lines that only one side has', 'one\ntwo\nthree\n', 'one\nthree\n', ['= 1', '[two] > ', '= 1']],
  ['other line ends as no change', 'one\r\ntwo\r\n', 'one\r\ntwo\r\n', ['= 2']],
])('shows %s', (_, before, after, expected) => {
  expect(told(before, after)).toEqual(expected)
})

test('both sides in one text have each change where it was made', () => {
  const before = 'Forty walks, from the first week of July on, to the shrimp boats.'
  const after = 'Forty-two walks, from the last week of June on, to the fishing boats.'
  const [part] = compareTexts(before, after)
  // Without a changed part the empty pair gives an empty text, and the expectation below fails
  // with a readable difference.
  const pair = part && 'changed' in part ? part.changed[0]! : {}
  const shown = inOne(pair).map(
    ({ text, only }) => ({ was: `[-${text}]`, is: `[+${text}]`, both: text })[only ?? 'both'],
  )
  expect(shown.join('')).toBe(
    'Forty[+-two] walks, from the [-first][+last] week of [-July][+June] on, to the [-shrimp][+fishing] boats.',
  )
})

test('texts that are made to be slow to compare are compared as far as the time allows', () => {
  const text = (seed: number) => {
    // The same seed gives the same letters on each run, and the product stays far below 2 ** 53,
    // so the remainder is exact.
    const letters = Array.from({ length: 400_000 }, () => {
      seed = (seed * 48_271) % 2_147_483_647
      return seed % 2 === 0 ? 'a' : 'b'
    })
    // 4000 letters and the 3999 blanks between them make 7999 characters; the blank after them
    // becomes the line end, which gives 100 lines.
    return letters.join(' ').replace(/(.{7999}) /g, '$1\n')
  }
  const [before, after] = [text(1), text(2)]
  const start = performance.now()
  const lines = compareTexts(before, after).flatMap(part => ('changed' in part ? part.changed : []))
  expect(performance.now() - start).toBeLessThan(10_000)
  // A line that this side lacks yields an empty list, which flatMap drops, so no stray line end
  // gets into the joined text.
  const whole = (side: 'was' | 'is') =>
    lines.flatMap(line => line[side]?.map(({ text }) => text).join('') ?? []).join('\n')
  expect([whole('was') === before, whole('is') === after]).toEqual([true, true])
})
