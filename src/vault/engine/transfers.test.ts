import { expect, test } from 'vitest'
import { asTransfer, bringBackEnv, bringingBack, cutOffUnreached, onTransfers } from './transfers.ts'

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

test('a push asked for twice at once still brings back what the first one named', async () => {
  let end = () => {}
  const first = bringingBack('/plans', ['a b.txt'], () => new Promise<void>(resolve => (end = resolve)))
  await bringingBack('/plans', ['c.txt'], async () => {})
  expect(bringBackEnv('/plans')).toEqual({ KELM_BRING_BACK: 'a%20b.txt' })
  end()
  await first
  expect(bringBackEnv('/plans')).toEqual({})
})

test('a transfer that the vault has answered goes on, whatever a look for its host found', async () => {
  const [silent, heard] = [0, 1].map(() => cutOffUnreached(Promise.resolve(false), 'push'))
  heard!.hear('Pushing 3 fragment(s)')
  await Promise.resolve()
  expect([silent!.signal!.aborted, heard!.signal!.aborted]).toEqual([true, false])
})
