import { expect, test } from 'vitest'
import { asTransfer, onTransfers } from './live-transfers.ts'

test('transfers are counted from their begin to their end, however they end', async () => {
  const counts: number[] = []
  const off = onTransfers(count => counts.push(count))
  const failing = asTransfer('upload', () => Promise.reject(new Error('lost')))
  await Promise.all([expect(failing).rejects.toThrow('lost'), asTransfer('download', async () => {})])
  expect(counts).toEqual([1, 2, 1, 0])
  off()
  await asTransfer('import', async () => {})
  expect(counts).toHaveLength(4)
})
