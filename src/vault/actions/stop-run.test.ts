import { expect, test, vi } from 'vitest'
import type { RunClaim } from './run-claim.ts'
import { guardRun, leaseLeftMs } from './stop-run.ts'

test('on a computer whose clock is hours ahead a run has its time, too', () => {
  const claim = { expires_at: Date.now() / 1000 - 7200, ask: { def: { timeout: 5 } } } as RunClaim
  expect(leaseLeftMs(claim)).toBe(300_000)
})

test('a machine that wakes asks at once whether the run is still its own', async () => {
  vi.useFakeTimers()
  const claim = { expires_at: Date.now() / 1000 + 3600, ask: { def: {} } } as RunClaim
  const beat = vi.fn(async () => ({ ok: false, code: 'lease_gone', error: 'gone' }) as const)
  const guards = guardRun(claim, beat, () => {})
  await vi.advanceTimersByTimeAsync(2000)
  expect(beat).not.toHaveBeenCalled()
  vi.setSystemTime(Date.now() + 600_000)
  await vi.advanceTimersByTimeAsync(1000)
  expect(guards.stop).toBe('lease')
  guards.end()
  vi.useRealTimers()
})
