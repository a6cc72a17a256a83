/*
 * Checks paging, counting and finding saves by number or time on one long line of saves, with and
 * without the number index. Several tests rewrite the index file on disk and then clear the
 * memory, so that the next call has to read the altered file. The copy is shared and gains one
 * save midway, which later totals include.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { RESIDENT_ENGINE, type RealCopy, realCopy } from '../../../test/support/real-copy.ts'
import { resetForTests as forgetMemos } from '../engine/copy-memos.ts'
import { cacheFile } from './cache-file.ts'
import { historyPageQuiet, historyTally, saveAtTime } from './history.ts'
import { ensureNumberIndex, indexKey, type NumberIndex, numberStart, resetForTests } from './number-index.ts'
import { readPosition } from './position.ts'
import { saveAt } from './save-named.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE } })

let copy: RealCopy
/**
 * Enough for index points up to 400 with some saves above the last one. Each save's message is its
 * number, so a row shows whether the right one was found.
 */
const SAVES = 430

beforeAll(async () => {
  copy = realCopy(ann)
  await copy.many(SAVES)
})
beforeEach(() => {
  forgetMemos()
  resetForTests()
})

const numbers = async (from: number | null, count: number, after?: string) =>
  (await historyPageQuiet(copy.root, from, count, after)).rows.map(row => row.version)

test('pages by number, near the top, by the index and without it', async () => {
  expect(await numbers(null, 2)).toEqual([430, 429])
  expect(await numbers(20, 2)).toEqual([20, 19])
  // From here the index is ready; the pages above may be read before it is. The next page starts
  // at 18, since one from 20 could come from the memo.
  await ensureNumberIndex(copy.root)
  const page = await historyPageQuiet(copy.root, 18, 3)
  expect(page).toMatchObject({ tipNumber: SAVES, branch: 'main', more: true })
  expect(page.rows.map(row => row.message)).toEqual(['18', '17', '16'])
  expect(page.rows[0]?.parents).toEqual([page.rows[1]?.signature])
  // The third row is save 16, so the page goes on at 15 although `from` still says 18.
  expect(await numbers(18, 2, page.rows[2]?.signature)).toEqual([15, 14])
  expect(await historyPageQuiet(copy.root, 2, 50)).toMatchObject({ more: false })
})

test('an index grows by the new saves and keeps what it counted before', async () => {
  const before = await ensureNumberIndex(copy.root)
  expect(before?.points.map(([number]) => number)).toEqual([1, 100, 200, 300, 400])
  const position = await readPosition(copy.root)
  const key = indexKey(copy.root, position!)
  const file = cacheFile('numbers', key, '.json')
  const kept = JSON.parse(readFileSync(file, 'utf8')) as NumberIndex
  // A mark that only carried-over counts can show: 430 and 1000 give 1430, while a full recount
  // would give 430 again.
  kept.tally.person += 1000
  writeFileSync(file, JSON.stringify(kept))
  resetForTests()
  copy.save('one more', { 'more.txt': 'x' }, { 'velloran.by': 'agent', 'velloran.agent': 'codex' })
  forgetMemos()
  const { tally, tip } = (await historyTally(copy.root))!
  expect({ tip, person: tally.person, agent: tally.agent }).toEqual({ tip: 431, person: 1430, agent: 1 })
  expect(tally.who['a|n:codex']).toBe(1)
  // The nearest point at or above 20 is 100, the second in the list, and 80 rows lie between.
  expect(await numberStart(copy.root, (await readPosition(copy.root))!, 20)).toEqual({
    save: before?.points[1]?.[1],
    skip: 80,
  })
})

test('after a merge that put as many other saves in place, all are counted again', async () => {
  const index = (await ensureNumberIndex(copy.root)) as NumberIndex
  const file = cacheFile('numbers', indexKey(copy.root, (await readPosition(copy.root))!), '.json')
  // The top number stays the same but its save is one the line does not hold, so the number alone
  // cannot prove the index current.
  writeFileSync(file, JSON.stringify({ ...index, hiSig: 'f'.repeat(64) }))
  resetForTests()
  expect(Object.values((await historyTally(copy.root))!.tally.days).reduce((a, b) => a + b)).toBe(index.hi)
})

test('an index that was made of another line is not used', async () => {
  const index = (await ensureNumberIndex(copy.root)) as NumberIndex
  const file = cacheFile('numbers', indexKey(copy.root, (await readPosition(copy.root))!), '.json')
  // Each point gets the save of the point below it, so 100 leads to save 1. Used as it is, this
  // index could not lead to save 20.
  const points = index.points.map(([number], at) => [number, index.points[Math.max(0, at - 1)]![1], 0])
  writeFileSync(file, JSON.stringify({ ...index, hi: index.hi - 1, hiSig: 'f'.repeat(64), points }))
  forgetMemos()
  resetForTests()
  expect((await saveAt(copy.root, 20))?.message).toBe('20')
})

test('a save is found by its number and by its time', async () => {
  const save = await saveAt(copy.root, 77)
  expect(save?.message).toBe('77')
  expect(await saveAt(copy.root, 9999)).toBeNull()
  const at = await saveAtTime(copy.root, Date.parse(save!.date))
  expect(at?.date).toBe(save?.date)
  // Saves may share a time, so dates are compared, and the next number must have another date: the
  // newest save of that time is the one found.
  expect((await historyPageQuiet(copy.root, at!.version + 1, 1)).rows[0]?.date).not.toBe(save?.date)
  expect(await saveAtTime(copy.root, 0)).toBeNull()
  // No save lies before time 0, so all count: the 430 made at the start and the one added by an
  // earlier test.
  expect(await historyTally(copy.root, 0)).toMatchObject({ since: 431 })
})
