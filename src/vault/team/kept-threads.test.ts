/*
 * Checks how a thread kept on disk follows what a board's bell tells. Each case writes five
 * entries to a folder of its own, applies one ring and reads the file back. The rings here carry
 * their changes with them, so nothing is fetched from the board.
 */
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import type { BoardThread, ThreadEntry } from './board-records.ts'
import { applyThreadRing, KEPT_ENTRIES, keepThread, keptThread, type ThreadRing } from './kept-threads.ts'

/**
 * Pins are listed with the latest first, so the last one, entry 1, is the one to fall off.
 */
const thread: BoardThread = { tk: 't1', level: 'team', key: '', pinned: ['3', '2', '1'] }
const entry = (number: number, more: Partial<ThreadEntry> = {}): ThreadEntry => ({
  id: String(number),
  seq: number,
  at: number,
  text: `entry ${number}`,
  author: { kind: 'person', name: 'Ann' },
  ...more,
})

/** What is kept of a thread of five entries, the first three pinned, after a ring. */
async function after(ring: Partial<ThreadRing>) {
  const dir = tempFolder('board')
  const pinned = { pinned: true } as const
  keepThread(dir, '{}', thread, [entry(1, pinned), entry(2, pinned), entry(3, pinned), entry(4), entry(5)])
  const { changed } = await applyThreadRing(dir, 'team', { kind: 'threads', threads: ['t1'], ...ring })
  const kept = keptThread(dir, '{}')!
  // Follows the order of the entries, not of the pins: pins 4, 3, 2 read as 234.
  const marked = kept.entries.filter(({ pinned }) => pinned).map(({ id }) => id)
  return { changed, thread: kept.thread, ids: kept.entries.map(({ id }) => id).join(''), marked: marked.join('') }
}

const tk = 't1'

// A row names only the fields it is about. The late entry has the highest seq but a time of 0, and
// still comes first, so time outranks seq in the order. An entry kept already counts as no change.
test.each<[string, Partial<ThreadRing>, object]>([
  ['a new entry', { entries: [{ tk, entry: entry(6) }] }, { changed: 1, ids: '123456' }],
  ['an entry that is kept already', { entries: [{ tk, entry: entry(5) }] }, { changed: 0, ids: '12345' }],
  ['an entry of another thread', { entries: [{ tk: 't2', entry: entry(6) }] }, { changed: 0, ids: '12345' }],
  ['a late entry', { entries: [{ tk, entry: { ...entry(6), at: 0 } }] }, { ids: '612345' }],
  ['a title', { meta: [{ tk, meta: { title: 'new' } }] }, { thread: { meta: { title: 'new' }, hidden: false } }],
  ['an end that has passed', { meta: [{ tk, meta: { expires: 1 } }] }, { thread: { hidden: true } }],
  ['a fourth pin', { hides: [{ tk, id: '4', pinned: true }] }, { thread: { pinned: ['4', '3', '2'] }, marked: '234' }],
  ['a pin taken off', { hides: [{ tk, id: '2', pinned: false }] }, { thread: { pinned: ['3', '1'] }, marked: '13' }],
  [
    'a pinned entry hidden',
    { hides: [{ tk, id: '2', hidden: true }] },
    { thread: { pinned: ['3', '1'] }, ids: '1345' },
  ],
  ['an entry hidden that has no pin', { hides: [{ tk, id: '5', hidden: true }] }, { changed: 1, ids: '1234' }],
])('the kept thread follows %s', async (_, ring, expected) => {
  expect(await after(ring)).toMatchObject(expected)
})

test('of a long thread the newest entries are kept', () => {
  const dir = tempFolder('board')
  // Entries 0 to 204 go in newest first. They are sorted before the last 200 are taken, which
  // leaves 5 to 204; cut unsorted, the list would start at 199 and lose the newest.
  keepThread(dir, '{}', thread, Array.from({ length: KEPT_ENTRIES + 5 }, (_, index) => entry(index)).reverse())
  const kept = keptThread(dir, '{}')!.entries
  expect([kept.length, kept[0]!.id]).toEqual([KEPT_ENTRIES, '5'])
})
