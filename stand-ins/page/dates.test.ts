import { expect, test } from 'vitest'
import { clock, minute } from './dates.ts'

test('whoever travels is soon told times as the clocks there show them', () => {
  const before = process.env.TZ
  const told = ['UTC', 'Asia/Tokyo'].map(zone => {
    process.env.TZ = zone
    minute.value++
    return clock(0)
  })
  if (before === undefined) delete process.env.TZ
  else process.env.TZ = before
  minute.value++
  expect(told).toEqual(['00:00', '09:00'])
})
