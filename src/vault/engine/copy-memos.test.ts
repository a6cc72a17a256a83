/*
 * Fills the memos of several copies by hand, then checks what forgetting one copy leaves behind
 * and how long a memo counts as fresh.
 */
import { afterEach, expect, test } from 'vitest'
import {
  branchMemo,
  currentMemo,
  forgetHistory,
  historyMemo,
  memoFresh,
  pageMemo,
  positionEpoch,
  positionMemo,
  resetForTests,
} from './copy-memos.ts'
import { resetForTests as forgetAnswers, joinFromAbove } from './from-above.ts'

afterEach(() => {
  resetForTests()
  forgetAnswers()
})

test('a copy is forgotten whole, its neighbours are not, and a switch keeps the list of branches', () => {
  // `/a b` begins like `/a`; only the bar behind the path in a key keeps its rows from being
  // dropped too.
  for (const root of ['/a', '/a b', '/b']) {
    historyMemo.set(`${root}|all`, { at: 0, rows: [] })
    pageMemo.set(`${root}|1`, [])
    currentMemo.set(root, { at: 0, branch: 'main' })
    branchMemo.set(root, { at: 0, answer: { ok: true, branches: [] } })
    positionMemo.set(root, { at: 0, value: Promise.resolve({ position: null, leftOut: [] }) })
  }
  // The trailing slash is resolved away, so this still means `/a`.
  forgetHistory('/a/', true)
  for (const memo of [historyMemo, pageMemo, currentMemo, positionMemo]) {
    expect([...memo.keys()].map(key => key.split('|')[0])).toEqual(['/a b', '/b'])
  }
  expect([branchMemo.has('/a'), positionEpoch('/a'), positionEpoch('/b')]).toEqual([true, 1, 0])
  forgetHistory('/a')
  expect(branchMemo.has('/a')).toBe(false)
})

test('a memo lasts 20 s, or as long as every move is heard of', () => {
  // The limit itself is already too old: 19,999 ms is fresh, 20,000 is not.
  expect([memoFresh('/a', 1000, 20_999), memoFresh('/a', 1000, 21_000)]).toEqual([true, false])
  joinFromAbove({ hearsOfEveryMove: root => root === '/a' })
  expect([memoFresh('/a', 0, 1e9), memoFresh('/b', 0, 1e9)]).toEqual([true, false])
})
