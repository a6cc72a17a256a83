import { expect, test, vi } from 'vitest'
import { pretendBrowser } from '../../../../test/support/pretended-browser.ts'

// Only a browser can load what draws them.
vi.mock('pdfjs-dist', () => ({}))
pretendBrowser()
const { leavesOf } = await import('./pdf-pages.tsx')

/** "1=1" is a page that stayed the same, "2-3" one that changed, "2-" one that is gone. */
const told = (was: string, is: string, known = 9) =>
  leavesOf({ was: was.length, is: is.length }, [...was.slice(0, known)], [...is.slice(0, known)])
    .map(
      ({ was: old = '', is: next = '', isSame }) => `${old}${isSame === undefined ? '?' : isSame ? '=' : '-'}${next}`,
    )
    .join(' ')

test.each([
  ['abc', 'abc', '1=1 2=2 3=3'],
  ['abc', 'axc', '1=1 2-2 3=3'],
  ['abc', 'acb', '1=1 2-2 3-3'],
  ['abc', 'azbc', '1=1 -2 2=3 3=4'],
  ['abcd', 'axd', '1=1 2-2 3- 4=3'],
  ['abcd', 'xbcde', '1-1 2=2 3=3 4=4 -5'],
])('pages %s that became %s', (was, is, leaves) => {
  expect(told(was, is)).toBe(leaves)
})

test('pages that nobody has looked at yet are neither the same nor others', () => {
  expect([told('abc', 'axc', 2), told('abc', 'abcd', 2)]).toEqual(['1=1 2-2 3?3', '1?1 2?2 3?3 ?4'])
})
