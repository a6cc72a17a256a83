import { expect, test } from 'vitest'
import { waitMs } from './durations.ts'

test.each<[string | number | undefined, number | null]>([
  ['90s', 90_000],
  [' 2H ', 7_200_000],
  ['24h', 86_400_000],
  ['25h', null],
  ['0s', null],
  ['1.5m', null],
  ['5 min', null],
  [999, null],
  [1000, 1000],
  ['', 7],
  [undefined, 7],
])('a wait of %j lasts %j ms', (given, ms) => {
  expect(waitMs(given, 7)).toBe(ms)
})
