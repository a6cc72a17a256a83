/*
 * Checks that an unreachable host aborts a transfer only while no line from the vault was heard.
 */
import { expect, test } from 'vitest'
import { cutOffUnreached } from './cut-off-unreached.ts'

test('a transfer that the vault has answered goes on, whatever a look for its host found', async () => {
  const [silent, heard] = [0, 1].map(() => cutOffUnreached(Promise.resolve(false), 'push'))
  heard!.hear('Pushing 3 fragment(s)')
  // Lets the handler of the settled promise run before the signals are read.
  await Promise.resolve()
  expect([silent!.signal!.aborted, heard!.signal!.aborted]).toEqual([true, false])
})
