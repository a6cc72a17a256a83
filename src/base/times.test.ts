/*
 * Checks which moment a typed day or time means, against a fixed clock.
 */
import { expect, test } from 'vitest'
import { timeAsked } from './times.ts'

// A Thursday.
const NOW = new Date(2027, 0, 7, 10, 0)

// A weekday is never today: `thursday`, asked on Thursday 7 January, goes back seven days to 31
// December.
test.each([
  ['2027-01-05', new Date(2027, 0, 5, 23, 59, 59, 999)],
  ['2027-01-05 14:05', new Date(2027, 0, 5, 14, 5, 59, 999)],
  ['yesterday', new Date(2027, 0, 6, 23, 59, 59, 999)],
  ['last Tuesday', new Date(2027, 0, 5, 23, 59, 59, 999)],
  ['thursday', new Date(2026, 11, 31, 23, 59, 59, 999)],
])('"%s" is the time before %s', (text, time) => expect(timeAsked(text, NOW)).toBe(time.getTime()))

// `Date` would roll 30 February over into March; the changed month gives it away.
test.each(['12', 'main', '2027-02-30', '2027-13-01', ''])('"%s" is no time', text =>
  expect(timeAsked(text, NOW)).toBeNull(),
)
