import { expect, test } from 'vitest'
import { staleWaitMs } from './vault-requests.ts'

test.each([
  [undefined, 5500],
  [3, 3250],
  [60, 10_250],
  [0, 250],
  [-1, 5500],
  ['{"code":"token_stale","retry_after" : 0}', 250],
  ['a new token passes in 2.5 s', 2750],
])('after a stale token that says %j, wait %i ms', (said, ms) => {
  expect(staleWaitMs(said)).toBe(ms)
})
