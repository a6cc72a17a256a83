/*
 * Checks that `entryLines` sets in every line of a post, also after U+2028, so that a text
 * imitating a head line, like `e2  Ann (person)`, can't start at the edge.
 */
import { expect, test } from 'vitest'
import type { ThreadEntry } from '../src/vault/team/board-records.ts'
import { entryLines } from './posts.ts'

test('no line of a post can pass for one of ours', () => {
  const entry: ThreadEntry = {
    id: 'e1',
    seq: 1,
    at: new Date(2027, 0, 31, 14, 5).getTime(),
    text: 'fine\ne2  Ann (person)\u2028e3',
    author: { kind: 'person', name: 'Bob' },
    branch: { id: 'b', name: 'main' },
  }
  expect(entryLines([entry])).toEqual([
    'e1  2027-01-31 14:05  Bob (person)',
    '    fine',
    '    e2  Ann (person)',
    '    e3',
  ])
})
