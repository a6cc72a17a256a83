/*
 * Checks how changed files are folded into groups, which files the arrow keys go through, and what
 * a group is said to have in common. The cases sit on either side of the limits, 20 for files that
 * are gone and 100 for others.
 */
import { expect, test } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'

// Has to come before the import below, which is dynamic for that reason: a static one would run
// first.
pretendBrowser()
const { byFolder, orderOf, rowsOf, whatOfAll } = await import('./change-rows.tsx')

/**
 * The number is put straight after `folder`, so “old/x” gives “old/x0.jpg”, a file in “old”.
 */
const files = (change: string, folder: string, many: number) =>
  Array.from({ length: many }, (_, at) => ({ rel: `${folder}${at}.jpg`, change }) as never)

// In the first case neither subfolder passes 20 with its 15, but “old” does with 30.
test.each([
  [
    'a folder that is gone with those in it',
    [...files('D', 'old/may/', 15), ...files('D', 'old/june/', 15), ...files('D', '', 2)],
    ['old: 30', '2 single'],
  ],
  ['the innermost folder that holds them all', files('A', 'photos/2027/raw/', 120), ['photos/2027/raw: 120']],
  ['a few files that are gone', files('D', 'old/', 20), ['20 single']],
  [
    'other changes in the same folder',
    [...files('D', 'old/', 30), ...files('M', 'old/x', 30)],
    ['old: 30', '30 single'],
  ],
])('%s', (_, changed, expected) => {
  const told = byFolder(changed).map(({ folder, files, isLarge }) =>
    isLarge ? `${folder}: ${files.length}` : `${files.length} single`,
  )
  expect(told).toEqual(expected)
})

// The 120 new files are one closed row here, so only `others` have rows of their own.
test.each([
  ['into a folded folder that is all there is', [], undefined, ['new/0.jpg', 120]],
  ['on in the one that has the chosen file', files('M', '', 2), 'new/7.jpg', ['new/0.jpg', 120]],
  ['else past it', files('M', '', 2), undefined, ['0.jpg', 2]],
])('Down leads %s', (_, others, chosen, [first, many]) => {
  const rows = rowsOf([], [...files('A', 'new/', 120), ...others], [], [], all => all)
  const order = orderOf(rows, chosen)
  expect([order[0], order.length]).toEqual([first, many])
})

// A single file without `from` among 121 is enough to lose the common description.
test('photographs whose folder was renamed are not told as changed', () => {
  const moved = files('M', 'italy/', 120).map((file: object) => ({ ...file, from: 'beach/1.jpg' }) as never)
  const [first] = byFolder(moved)
  expect(whatOfAll(first!)).toBe('moved or renamed')
  expect(whatOfAll(byFolder([...moved, ...files('M', 'italy/x', 1)])[0]!)).toBe('changed')
  const unzipped = files('M', 'tools/', 120).map((file: object) => ({ ...file, runs: false }) as never)
  expect(whatOfAll(byFolder(unzipped)[0]!)).toBe('can’t be run any more')
})
