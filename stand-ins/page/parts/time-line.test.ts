/*
 * Checks which scale the time line picks, where its bars, labels and saves stand, and how a save
 * without a date is told. The tallies are made up and the present is fixed, so the results do not
 * hang on the day of the run.
 */
import { expect, test } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'

// Has to run before the modules below are loaded. Ordinary imports would be evaluated ahead of it.
pretendBrowser()
const { scaleOf } = await import('./time-line.tsx')
const { timeOf } = await import('../state/time-line.ts')
const { when } = await import('../dates.ts')

/**
 * Months count from 0 here and in the names of the days, so 2026-11-31 is this same day, the last
 * of December.
 */
const NOW = new Date(2026, 11, 31, 12).getTime()
const tallied = (days: Record<string, number>) => ({
  tip: Object.values(days).reduce((a, b) => a + b, 0),
  tally: { person: 0, agent: 0, split: 0, auto: 0, who: {}, days },
})

test('a young project has a bar for each save', () => {
  const scale = scaleOf(tallied({ '2026-11-30': 3, '2026-11-31': 2 }), NOW)
  expect(scale.bars).toHaveLength(5)
  expect(scale.labels.map(({ text }) => text)).toEqual(['yesterday', 'today'])
  expect(scale.lies(scale.of({ signature: '', version: 4, date: '' }))).toEqual({ number: 4 })
})

test('an old one has a bar for each day, and a save stands at its time', () => {
  const days = Object.fromEntries(
    Array.from({ length: 100 }, (_, at) => [`2026-${8 + Math.floor(at / 28)}-${(at % 28) + 1}`, 1]),
  )
  const scale = scaleOf(tallied(days), NOW)
  expect(scale.bars).toHaveLength(100)
  expect(scale.labels[0]?.text).toBe('September')
  const date = new Date(2026, 9, 1, 12)
  expect(scale.lies(scale.of({ signature: '', version: 1, date: date.toUTCString() }))).toEqual({
    time: date.getTime(),
  })
})

test('of many years it shows as many bars as can be told apart', () => {
  // Days past the end of January roll over into later months and years. About 4018 days make bars
  // of 23 days, which comes to 174.
  const days = Object.fromEntries(Array.from({ length: 4000 }, (_, at) => [`2016-0-${at + 1}`, 2]))
  const scale = scaleOf(tallied(days), NOW)
  expect(scale.bars.length).toBeLessThan(200)
  expect(scale.labels.map(({ text }) => text)).toContain('2020')
})

test('a save that somebody made without a time keeps nobody from seeing the others', () => {
  expect(when(timeOf({ date: '' }), NOW)).toBe('1 Jan 1970')
})
