import { expect, test } from 'vitest'
import { mergedBelow } from './log.ts'

test('what the last save of a list merged stands below it', () => {
  const side = { signature: 'side', side: true as const }
  const last = { signature: 'last', merge: 'side' }
  const rows = [{ signature: 'first' }, side, { signature: 'older', side: true as const }, last]
  expect(mergedBelow(rows).map(row => row.signature)).toEqual(['first', 'last', 'side', 'older'])
  expect(mergedBelow([last, side])).toEqual([last, side])
  const brought = [{ signature: 'merged it too' }, side, { signature: 'newer' }, last]
  expect(mergedBelow(brought)).toEqual(brought)
})
