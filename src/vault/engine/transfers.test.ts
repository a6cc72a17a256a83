/*
 * Exercises the state that vault transfers share: the count told to watchers, the erased files a
 * running push may bring back, and the cut-off of a transfer that stays unheard or falls silent.
 * Promises made in the tests stand in for the engine's runs.
 */
import { expect, test, vi } from 'vitest'
import { asTransfer, bringBackEnv, bringingBack, cutOffUnreached, onTransfers } from './transfers.ts'

test('transfers are counted from their begin to their end, however they end', async () => {
  const counts: number[] = []
  const off = onTransfers(count => counts.push(count))
  const failing = asTransfer('upload', () => Promise.reject(new Error('lost')))
  await Promise.all([expect(failing).rejects.toThrow('lost'), asTransfer('download', async () => {})])
  // Both transfers are entered before either can settle, hence 1 and 2; each one's finally then
  // takes it out, the rejected one's too.
  expect(counts).toEqual([1, 2, 1, 0])
  off()
  await asTransfer('import', async () => {})
  expect(counts).toHaveLength(4)
})

test('a push asked for twice at once still brings back what the first one named', async () => {
  let end = () => {}
  const first = bringingBack('/plans', ['a b.txt'], () => new Promise<void>(resolve => (end = resolve)))
  // The second push still runs, but its paths are dropped and its end leaves the first one's entry
  // alone.
  await bringingBack('/plans', ['c.txt'], async () => {})
  expect(bringBackEnv('/plans')).toEqual({ KELM_BRING_BACK: 'a%20b.txt' })
  end()
  await first
  expect(bringBackEnv('/plans')).toEqual({})
})

test('a transfer that the vault has answered goes on, whatever a look for its host found', async () => {
  const [silent, heard] = [0, 1].map(() => cutOffUnreached(Promise.resolve(false), 'push', async () => true))
  heard!.hear('Pushing 3 fragment(s)')
  // One microtask turn is enough for the already settled reach to be acted on.
  await Promise.resolve()
  expect([silent!.signal.aborted, heard!.signal.aborted]).toEqual([true, false])
  for (const { end } of [silent!, heard!]) end()
})

test.each([
  ['and whose host is gone is cut off', false, () => {}, true],
  ['but whose host answers goes on', true, () => {}, false],
  ['is not cut off while it says something', false, (say: () => void) => void setInterval(say, 5).unref(), false],
])('a transfer that falls silent %s', async (_, isThere, meanwhile, isCutOff) => {
  // Must be set before the cut-off is made, as the 15-second interval is paced then and has to fit
  // into the 300 ms waited below.
  vi.stubEnv('VELLORAN_PACE', '0.004')
  const cutOff = cutOffUnreached(undefined, 'sync', async () => isThere)
  // This line does not match what proves the vault was heard; the silence check counts it all the
  // same.
  meanwhile(() => cutOff.hear('[Debug] Syncing 1/3 files'))
  await new Promise(later => setTimeout(later, 300))
  cutOff.end()
  expect(cutOff.signal.aborted).toBe(isCutOff)
})
