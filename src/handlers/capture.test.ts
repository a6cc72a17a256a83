/*
 * Checks that the capture handlers answer null until a touch is noted for the asking page, and how
 * long that touch counts. Fake timers move the clock that noteTouched reads, so no real waiting is
 * needed.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { Person } from '../channels/person.ts'
import { captureHandlers, noteTouched } from './capture.ts'

afterEach(() => void vi.useRealTimers())

test('a page sees nothing of the screen unless somebody has just touched it', async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const preview = { full: 'f', blur: 'b' }
  const capture = async () => preview
  const page = captureHandlers({ fullScreen: capture, region: capture, colour: async () => '#123456' })
  const person = { page: 1, tell() {} } as unknown as Person
  const sees = () =>
    Promise.all(
      [page.captureFullScreenForColors, page.captureScreenForColors, page.pickColorLive].map(ask => ask(person)),
    )
  expect(await sees()).toEqual([null, null, null])
  noteTouched(1)
  expect(await sees()).toEqual([preview, preview, '#123456'])
  // Six seconds are past the 5000 ms for captures but within the 60,000 ms for live picking.
  vi.advanceTimersByTime(6000)
  expect(await sees()).toEqual([null, null, '#123456'])
  vi.advanceTimersByTime(60_000)
  expect(await sees()).toEqual([null, null, null])
})
