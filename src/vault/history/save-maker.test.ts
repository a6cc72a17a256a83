/*
 * Checks which short word and how many identity ids come from an author text, and what the current
 * user is called when no word is left.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { AUTHOR_DOMAIN, makerWord } from '../../base/author-line.ts'
import { identityIds } from '../../install/author.ts'
import { selfMaker } from './save-maker.ts'

afterEach(() => void vi.unstubAllEnvs())

test.each([
  [`Ann Lee <ab12cd@${AUTHOR_DOMAIN}>`, 'ann-ab12', 1],
  [`<ab12cd@${AUTHOR_DOMAIN}>`, 'someone-ab12', 1],
  ['Ann Lee <a.lee@example.com>', 'alee', 1],
  ['Ann Lee <desk>', 'ann', 1],
  ['ann@example.com', 'ann', 2],
  ['Ann Lee', 'annlee', 1],
  ['?!', '', 1],
  ['', '', 0],
])('the maker of %j is %j with %i ids', (author, word, ids) => {
  expect([makerWord(author), identityIds(author).length]).toEqual([word, ids])
})

// The table above shows that '?!' leaves an empty word, which is what brings selfMaker to its
// fallback.
test('a maker without a word is called "me"', () => {
  vi.stubEnv('VELLORAN_SAVE_AS', '?!')
  expect(selfMaker()).toEqual({ by: 'me' })
})
