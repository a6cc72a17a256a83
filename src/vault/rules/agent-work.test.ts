/*
 * Checks which folder counts as an agent's area and which of its fields are shown.
 */
import { expect, test } from 'vitest'
import { areaOf, workFor } from './agent-work.ts'

test.each([
  [['a/b/x', 'a/b/y', 'c/z'], 'a/b/'],
  [['a/x', 'bb/y'], 'bb/'],
  [['/x', 'y'], ''],
  [[...Array(12).fill('old/x'), ...Array(15).fill('new/x')], 'new/'],
])('the latest work on %j lies in "%s"', (paths, area) => {
  expect(areaOf(paths)).toBe(area)
})

test('only what is going on is shown of an agent', () => {
  // A step's time without a step, a plan without `now` and a turn's end without its start count
  // for nothing.
  expect(workFor({ turnEndAt: 5, stepAt: 4, plan: { items: ['a'] } }, [])).toBeUndefined()
  const work = { title: 'docs', step: 'write', stepAt: 4, plan: { now: 'a', items: ['a'] }, turnAt: 1, turnEndAt: 2 }
  expect(workFor(work, ['src/a.ts'])).toEqual({ ...work, area: 'src/' })
})
