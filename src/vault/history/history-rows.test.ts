/*
 * Checks the history lists against a real copy with three branches: which rows each branch gets,
 * how they are linked, and when the kept file answers instead of the engine. The tests share that
 * copy and run in order, as some add a save or move the working files. Those that count reads or
 * need a short history make a copy of their own.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { RESIDENT_ENGINE, type RealCopy, realCopy } from '../../../test/support/real-copy.ts'
import { resetForTests as forgetMemos, positionMemo } from '../engine/copy-memos.ts'
import { getHistoryQuiet, getHistoryWindowQuiet } from './history.ts'
import { resetForTests as forgetCache, historyCacheFile } from './history-cache.ts'
import { readSavesHereFirst } from './read-saves.ts'
import type { SaveRow } from './save-row.ts'
import { savesHeld } from './saves-here.ts'

// With `spy` the real functions still run; only their calls are recorded.
vi.mock('./read-saves.ts', { spy: true })

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE } })

let copy: RealCopy
const saves: Record<string, string> = {}

// Main ends as first, moved, merged; idea leaves it after first and draft after merged. The copy
// is left on draft, so "a draft" is the current save at the start.
beforeAll(() => {
  copy = realCopy(ann)
  saves.first = copy.save('first', { 'a.txt': 'a', 'docs/b.txt': 'b' })
  copy.kelm('branch', 'create', 'idea')
  copy.kelm('branch', 'switch', 'idea')
  saves.idea = copy.save('an idea', { 'idea.txt': 'i' })
  copy.kelm('branch', 'switch', 'main')
  saves.moved = copy.save('moved', { 'docs/b.txt': null, 'c.txt': 'b' })
  copy.kelm('branch', 'merge', 'idea', '--message', 'merged')
  copy.kelm('branch', 'create', 'draft')
  copy.kelm('branch', 'switch', 'draft')
  saves.draft = copy.save('a draft', { 'a.txt': 'draft' })
})

// Both memories go, but the cache file on disk stays from test to test.
beforeEach(() => {
  forgetMemos()
  forgetCache()
})

const on = (rows: SaveRow[], branch: string) => rows.filter(row => row.branch === branch).map(row => row.message)

test('every branch is listed with the saves made on it, linked to where it began', async () => {
  const rows = await getHistoryQuiet(copy.root)
  expect(on(rows, 'main')).toEqual(['merged', 'moved', 'first'])
  expect(on(rows, 'idea')).toEqual(['an idea'])
  expect(rows.filter(row => row.current).map(row => row.message)).toEqual(['a draft'])
  const merged = rows.find(row => row.message === 'merged')
  // The next older row of the branch comes first, then the save merged in.
  expect(merged?.parents).toEqual([saves.moved, saves.idea])
  expect(rows.find(row => row.message === 'a draft')?.parents).toEqual([merged?.signature])
})

test('a window cuts each branch and says so', async () => {
  const window = await getHistoryWindowQuiet(copy.root, 'all', 2)
  expect(on(window.rows, 'main')).toEqual(['merged', 'moved'])
  // The top number is 4, not 5: first, moved, merged and the draft lie on the line, while the idea
  // came in by the merge.
  expect(window).toMatchObject({ more: true, branch: 'draft', tipNumber: 4 })
  expect(await getHistoryWindowQuiet(copy.root, 'all', 50)).toMatchObject({ more: false })
})

test('a branch that has not moved is answered from the file kept of it', async () => {
  await getHistoryQuiet(copy.root)
  const file = historyCacheFile(copy.root)
  // Changed words in the file show who answered. Idea has not moved, so its changed text is
  // listed; draft gets a new save below, so its kept rows are passed over and the engine gives the
  // true text.
  writeFileSync(file, readFileSync(file, 'utf8').replaceAll('an idea', 'kept words').replaceAll('a draft', 'old words'))
  saves.draft = copy.save('next draft', { 'a.txt': 'more' })
  forgetMemos()
  // Without this the rows in memory would answer and the changed file would not be read.
  forgetCache()
  const rows = await getHistoryQuiet(copy.root)
  expect(on(rows, 'idea')).toEqual(['kept words'])
  expect(on(rows, 'draft')).toEqual(['next draft', 'a draft'])
})

test('a branch without a save of its own is not asked for any', async () => {
  const other = realCopy(ann)
  other.save('first', { 'a.txt': 'a' })
  other.kelm('branch', 'create', 'new')
  other.kelm('branch', 'switch', 'new')
  // Drops the calls recorded by earlier tests, so that just the reads of this list count.
  vi.mocked(readSavesHereFirst).mockClear()
  const rows = await getHistoryQuiet(other.root)
  expect(rows).toMatchObject([{ message: 'first', branch: 'main', current: true }])
  expect(vi.mocked(readSavesHereFirst).mock.calls.map(([, { branch }]) => branch)).toEqual(['main'])
})

test('a save that another process made is listed once the position is read again', async () => {
  const other = realCopy(ann)
  const listed = async () => (await getHistoryWindowQuiet(other.root, 'all', 5)).rows.map(row => row.message)
  other.save('first', { 'a.txt': 'a' })
  expect(await listed()).toEqual(['first'])
  other.save('second', { 'a.txt': 'b' })
  // Stands in for the position being read anew; a remembered one would hide the second save.
  positionMemo.clear()
  expect(await listed()).toEqual(['second', 'first'])
})

test('a copy gone back to an older save lists what came after it too', async () => {
  copy.kelm('branch', 'switch', 'main')
  // The line behind the working files now holds just the first save, so the two newer rows must
  // come from the branch's own list.
  copy.kelm('sync', saves.first!, '--reset')
  const rows = await getHistoryQuiet(copy.root)
  expect(on(rows, 'main')).toEqual(['merged', 'moved', 'first'])
  expect(rows.find(row => row.current)?.message).toBe('first')
})

test('a copy tells which saves it holds', async () => {
  const unknown = 'f'.repeat(64)
  // Ids are matched whatever their case and answered in lower case; an unknown id and a malformed
  // one are left out.
  expect(await savesHeld(copy.root, [saves.idea!.toUpperCase(), unknown, 'nonsense'])).toEqual(new Set([saves.idea]))
})
