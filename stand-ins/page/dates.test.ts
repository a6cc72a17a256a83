/*
 * Checks that times follow a changed time zone, and how an end on a later day is worded.
 */
import { expect, test } from 'vitest'
import { clock, minute, until } from './dates.ts'

test('whoever travels is soon told times as the clocks there show them', () => {
  const before = process.env.TZ
  const told = ['UTC', 'Asia/Tokyo'].map(zone => {
    process.env.TZ = zone
    // The zone is computed once and kept until this signal changes; without the step Tokyo would
    // still be told "00:00".
    minute.value++
    return clock(0)
  })
  if (before === undefined) delete process.env.TZ
  else process.env.TZ = before
  minute.value++
  expect(told).toEqual(['00:00', '09:00'])
})

test('what goes on into another day says into which', () => {
  const late = new Date(2027, 0, 2, 23, 50).getTime()
  const told = [5, 30, 3 * 24 * 60].map(minutes => until(late + minutes * 60_000, late))
  expect(told).toEqual(['23:55', 'tomorrow 00:20', 'Tue 23:50'])
})
