/*
 * Checks the refusal's wording when more saves would be dropped than it names.
 */
import { expect, test } from 'vitest'
import { dropWords } from './dropped-saves.ts'

test('of many later saves five are named, and how many more there are', () => {
  // Seven saves with five named leave #4 and #3 for "2 more".
  const saves = [9, 8, 7, 6, 5, 4, 3].map(number => ({ number, signature: '', message: 'more', by: 'Ann' }))
  expect(dropWords([{ path: 'a.txt', by: 'bob', saves }])).toMatch(
    /^keeping bob's version of a\.txt drops what 7 later saves changed in it: #9 "more" by Ann, .*#5 "more" by Ann, and 2 more\. Nothing changed: /,
  )
})
