import { afterEach, expect, test, vi } from 'vitest'
import { every } from './every.ts'

afterEach(() => void vi.useRealTimers())

test('what has the same period is done at the same moments, each until it is ended', () => {
  vi.useFakeTimers()
  const done: string[] = []
  const stopOne = every(100, () => done.push('one'))
  vi.advanceTimersByTime(70)
  const stopTwo = every(100, () => done.push('two'))
  expect(vi.getTimerCount()).toBe(1)
  vi.advanceTimersByTime(30)
  expect(done).toEqual(['one', 'two'])
  stopOne()
  vi.advanceTimersByTime(100)
  expect(done).toEqual(['one', 'two', 'two'])
  stopTwo()
  expect(vi.getTimerCount()).toBe(0)
})
