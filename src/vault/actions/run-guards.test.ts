import { expect, test } from 'vitest'
import type { RunClaim } from './run-claim.ts'
import { leaseLeftMs } from './run-guards.ts'

test('on a computer whose clock is hours ahead a run has its time, too', () => {
  const claim = { expires_at: Date.now() / 1000 - 7200, ask: { def: { timeout: 5 } } } as RunClaim
  expect(leaseLeftMs(claim)).toBe(300_000)
})
