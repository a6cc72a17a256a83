import { expect, test } from 'vitest'
import { type Merged, mergeTexts } from './merge-texts.ts'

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
  expect(told(mergeTexts('tides.md', was && text(was), text(theirs), text(yours)))).toBe(text(both))
})

test('a line of a program stays whole', () => {
  const both = mergeTexts('tides.py', '\na = 1. b = 2.', '\na = 3. b = 2.', '\na = 1. b = 4.')
  expect(told(both)).toBe('{\na = 3. b = 2. or\na = 1. b = 4.}')
})

test('whoever takes one side everywhere has that side, whatever both did', () => {
  let seed = 7
  const upTo = (most: number) => (seed = (seed * 48271) % 2147483647) % (most + 1)
  const edited = (lines: string[]) => {
    const next = [...lines]
    for (let edits = upTo(3); edits > 0; edits--)
      next.splice(upTo(next.length), upTo(1), ...['\nNew. Line.'].slice(upTo(1)))
    return next.join('').replace(/\w+/, `word ${upTo(9)}`)
  }
  for (let round = 0; round < 2000; round++) {
    const was = Array.from({ length: upTo(6) }, () => `\n${'One. Two. Three.'.slice(5 * upTo(2))}`)
    const sides = { theirs: edited(was), yours: edited(was) }
    const parts = mergeTexts(upTo(1) ? 'a.md' : 'a.py', was.join(''), sides.theirs, sides.yours)
    for (const side of ['theirs', 'yours'] as const) {
      const taken = parts.map(part => {
        if ('same' in part) return part.same
        return 'by' in part ? (part.by === side ? part.is : part.was) : part[side]
      })
      expect(taken.join('')).toBe(sides[side])
    }
  }
})

test('long texts that have nothing in common do not hold up the window', { timeout: 60_000 }, () => {
  const [was, theirs, yours] = ['a', 'b', 'c'].map(mark => Array.from({ length: 50_000 }, (_, at) => `\n${mark}${at}`))
  const parts = mergeTexts('a.md', was!.join(''), theirs!.join(''), yours!.join(''))
  expect(parts).toEqual([{ was: was!.join(''), theirs: theirs!.join(''), yours: yours!.join('') }])
})
