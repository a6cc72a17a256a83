import { expect, test } from 'vitest'
import { obliterateNothingDone, obliterateTold } from './obliterate-report.ts'

const files = ['a', 'b', 'c', 'd', 'e', 'f', 'g']

test('what a report warns of is told in one line, in its order', () => {
  const { told, noPurgerOnly } = obliterateTold({
    lentCount: 2,
    incomplete: 'it stopped',
    revived: 3,
    stayedFiles: files,
    stayedSaves: ['0123456789abcdef'],
    purged: false,
  })
  expect(told).toMatchObject({ stayed: 7, stayedPieces: 3, stayedSaves: ['0123456789abcdef'], unpurged: true })
  expect(told.warning).toBe(
    "some of its content was pushed again while it ran and stays in the saves that name it (files a, b, c, d, e and 2 more; save 0123456789ab): remove it there and obliterate again; its edge copies were not purged: obliterate again; the vault did not finish: it stopped; 2 pack(s) holding it are still read by another project of the team, so its bytes stay there until that project's tidy",
  )
  expect(noPurgerOnly).toBe(false)
  expect(obliterateTold({ revived: 0, stayedFiles: [], purged: true }).told).toStrictEqual({})
})

test.each([
  [undefined, false],
  [{ purged: false, noPurger: true }, true],
  [{ purged: false, noPurger: true, lentCount: 1 }, false],
  [{ purged: true, noPurger: true }, false],
])('%j lacks only the purge: %s', (report, only) => {
  expect(obliterateTold(report).noPurgerOnly).toBe(only)
})

test.each([
  [{ incomplete: 'no' }, true],
  [{ incomplete: 'no', dying: 0, rewritten: 1 }, false],
  [{ incomplete: 'no', deleted: ['x'] }, false],
  [{}, false],
])('%j means that nothing was done: %s', (report, nothing) => {
  expect(obliterateNothingDone(report)).toBe(nothing)
})
