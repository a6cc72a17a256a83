import { expect, test } from 'vitest'
import { type Merged, mergeTexts } from './merge-texts.ts'

/** What was changed by one, in brackets, and what both changed, in braces. */
const told = (parts: Merged[]) =>
  parts
    .map(part => {
      if ('same' in part) return part.same
      return 'by' in part ? `[${part.by}: ${part.is}]` : `{${part.theirs}|${part.yours}}`
    })
    .join('')

const TIDES = 'The moon pulls the sea.\nBoots.\nNo dogs.\n'
test.each([
  [
    'other lines',
    TIDES,
    'The sun pulls the sea.\nBoots.\nNo dogs.\n',
    'The moon pulls the sea.\nBoots.\nNo cats.\n',
    '[theirs: The sun pulls the sea.\n]Boots.\n[yours: No cats.\n]',
  ],
  [
    'lines beside each other',
    TIDES,
    'The sun pulls the sea.\nBoots.\nNo dogs.\n',
    'The moon pulls the sea.\nGloves.\nNo dogs.\n',
    '[theirs: The sun pulls the sea.\n][yours: Gloves.\n]No dogs.\n',
  ],
  [
    'the same line',
    TIDES,
    'The moon pulls the sea.\nBoots.\nNo cats.\n',
    'The moon pulls the sea.\nBoots.\nNo bikes.\n',
    'The moon pulls the sea.\nBoots.\n{No cats.\n|No bikes.\n}',
  ],
  ['the same, alike', TIDES, 'Boots.\nNo dogs.\n', 'Boots.\nNo dogs.\n', 'Boots.\nNo dogs.\n'],
  [
    'a line that the other took out',
    TIDES,
    'The moon pulls the sea.\nNo dogs.\n',
    'The moon pulls the sea.\nBoots and gloves.\nNo dogs.\n',
    'The moon pulls the sea.\n{|Boots and gloves.\n}No dogs.\n',
  ],
  ['lines added at one place', 'a\n', 'a\nb\n', 'a\nc\n', 'a\n{b\n|c\n}'],
  [
    'other sentences of one line',
    'One. Two. Three.\n',
    'Un. Two. Three.\n',
    'One. Two. Trois.\n',
    '[theirs: Un. ]Two. [yours: Trois.\n]',
  ],
  ['texts that began apart', undefined, 'a\nb\nc\n', 'a\nc\nd\n', 'a\n[theirs: b\n]c\n[yours: d\n]'],
])('two changes of %s', (_, was, theirs, yours, both) => {
  expect(told(mergeTexts('tides.md', was, theirs, yours))).toBe(both)
})

test('a line of a program stays whole', () => {
  const both = mergeTexts('tides.py', 'a = 1. b = 2.\n', 'a = 3. b = 2.\n', 'a = 1. b = 4.\n')
  expect(told(both)).toBe('{a = 3. b = 2.\n|a = 1. b = 4.\n}')
})
