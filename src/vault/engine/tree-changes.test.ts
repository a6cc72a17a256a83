/*
 * Checks on a fake clock that folder changes settle separately for each root, while news from the
 * cloud passes at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { onTreeChanged, resetForTests, tellLiveChanged, tellTreeChanged } from './tree-changes.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  resetForTests()
})

test('a burst of changes is told once, 400 ms after the last', () => {
  const heard: string[] = []
  onTreeChanged(root => heard.push(root))
  for (let n = 0; n < 5; n++) {
    tellTreeChanged('/a')
    vi.advanceTimersByTime(60)
  }
  tellTreeChanged('/b')
  // The last change of /a came at 240 ms, so it is due at 640, one past this point; /b, told at
  // 300, is due at 700.
  vi.advanceTimersByTime(339)
  expect(heard).toEqual([])
  vi.advanceTimersByTime(61)
  tellLiveChanged('')
  expect(heard).toEqual(['/a', '/b', ''])
})
