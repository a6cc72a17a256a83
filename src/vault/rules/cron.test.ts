/*
 * Checks when cron lines come due, which values their fields give, and what is said of lines that
 * are malformed or never due.
 */
import { expect, test } from 'vitest'
import { cronProblem, nextCron, parseCron } from './cron.ts'

/**
 * The Z makes the text UTC, whatever the machine's time zone.
 */
const at = (text: string) => Date.parse(`${text}Z`)

test.each([
  ['0 3 * * *', '2026-03-01T03:00:00', '2026-03-02T03:00:00'],
  ['0 3 * * *', '2026-03-01T02:59:59', '2026-03-01T03:00:00'],
  ['5/20 * * * *', '2026-03-01T10:25:00', '2026-03-01T10:45:00'],
  // 1 March 2026 is a Sunday.
  ['0 0 * * 7', '2026-03-01T00:00:00', '2026-03-08T00:00:00'],
  ['0 0 1 * mon', '2026-03-01T00:00:00', '2026-03-02T00:00:00'],
  ['0 0 * * mon', '2026-03-30T00:00:00', '2026-04-06T00:00:00'],
  ['0 0 1 * *', '2026-03-01T00:00:00', '2026-04-01T00:00:00'],
  ['0 0 1 JAN *', '2026-03-01T00:00:00', '2027-01-01T00:00:00'],
  ['0 0 29 2 *', '2026-03-01T00:00:00', '2028-02-29T00:00:00'],
])('%s after %s is due at %s', (line, after, due) => {
  // The search starts at the next full minute, so a line due exactly at `after` waits for its next
  // turn. 5/20 runs from 5 to the end of the hour: 5, 25, 45.
  expect(nextCron([line], at(after))).toBe(at(due))
})

test('the earliest of several lines counts, and malformed ones never do', () => {
  expect(nextCron(['0 3 * * *', 'nonsense', '30 1 * * *'], at('2026-03-01T00:00:00'))).toBe(at('2026-03-01T01:30:00'))
  expect(nextCron(['nonsense'], 0)).toBeNull()
})

test('Sunday is 0 and 7, and a range may use names', () => {
  // 5-7 gives 5, 6 and 7; the 7 becomes 0 and sorts to the front.
  expect(parseCron('0 0 * * 5-7')?.weekdays).toEqual([0, 5, 6])
  expect(parseCron('0 0 * * sun-sat')?.weekdays).toEqual([0, 1, 2, 3, 4, 5, 6])
})

test.each([
  '60 * * * *',
  '0 0 0 * *',
  '0 0 * * 8',
  '1-2-3 * * * *',
  '1//2 * * * *',
  '*/0 * * * *',
  '007 * * * *',
  '5,,6 * * * *',
  '5-1 * * * *',
  '* * * *',
  '* * * * * *',
])('%s is refused', line => {
  expect(cronProblem(line)).toContain('is not a cron line')
})

test('a day that no year has never comes due', () => {
  expect(cronProblem('0 0 31 2 *')).toBe('"0 0 31 2 *" never comes due (no such day)')
  // February counts as 29 days here, so only a day beyond that is refused.
  expect(cronProblem('0 0 29 2 *')).toBeNull()
})
