/*
 * Checks on a fake clock when watchers hear of changed projects, and that the count of live
 * transfers rises and falls with them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { asTransfer, onTransfers, onTreeChanged, resetForTests, tellLiveChanged, tellTreeChanged } from './buses.ts'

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
  // The clock stands at 300 ms. The last `/a` came at 240 and is due at 640, `/b` at 700; so 639
  // is still silent and 700 has both.
  tellTreeChanged('/b')
  vi.advanceTimersByTime(339)
  expect(heard).toEqual([])
  vi.advanceTimersByTime(61)
  tellLiveChanged('')
  expect(heard).toEqual(['/a', '/b', ''])
})

test('transfers are counted from their begin to their end, however they end', async () => {
  const counts: number[] = []
  const off = onTransfers(count => counts.push(count))
  const failing = asTransfer('upload', () => Promise.reject(new Error('lost')))
  // Both begin before either ends, hence 1, 2, 1, 0.
  await Promise.all([expect(failing).rejects.toThrow('lost'), asTransfer('download', async () => {})])
  expect(counts).toEqual([1, 2, 1, 0])
  off()
  await asTransfer('import', async () => {})
  expect(counts).toHaveLength(4)
})
