import { expect, test } from 'vitest'
import { tagJournal } from './tag-journal.ts'

const ring = (prev: number, seq: number, ...changes: [string, unknown][]) => ({ kind: 'tags', prev, seq, changes })

test('a journal tells what changed since a version it knows', () => {
  const journal = tagJournal()
  expect(journal.since(0)).toBeNull()
  journal.beginAt(4)
  journal.add(ring(4, 5, ['a', 1], ['b', 1]))
  journal.add(ring(5, 7, ['a', 2]))
  expect(journal.since(4)).toEqual({
    version: 7,
    since: 4,
    changes: [
      ['a', 2],
      ['b', 1],
    ],
  })
  expect(journal.since(5)?.changes).toEqual([['a', 2]])
  expect(journal.since(7)?.changes).toEqual([])
  expect([journal.since(3), journal.since(8)]).toEqual([null, null])

  // An older answer of the vault takes nothing back, and a ring that was missed begins anew.
  journal.beginAt(6)
  expect(journal.since(4)?.version).toBe(7)
  journal.add(ring(8, 9, ['c', 1]))
  expect(journal.since(7)).toBeNull()
  expect(journal.since(9)?.changes).toEqual([])
})

test('a long journal forgets its oldest entry', () => {
  const journal = tagJournal()
  journal.beginAt(0)
  for (let seq = 1; seq <= 2001; seq++) journal.add(ring(seq - 1, seq, ['a', seq]))
  expect(journal.since(0)).toBeNull()
  expect(journal.since(1)).toEqual({ version: 2001, since: 1, changes: [['a', 2001]] })
})
