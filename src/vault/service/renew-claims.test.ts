/*
 * Plays agents' events to the claim keeper on a fake clock, and reads from the mocked `claim` what
 * the vault was told: its last argument is true for a release and false for a renewal. `hears`
 * enters an event and then checks the claims at once, which in the service a timer does. Claims
 * are kept by service object, so the new one made before a test starts without them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hear } from './agent-sessions.ts'
import { checkClaims, keepClaim } from './renew-claims.ts'
import type { RunningService } from './service-host.ts'

const claim = vi.fn(async () => true)
const agent = { client: 'codex', session: 's' }
let service: RunningService

beforeEach(() => {
  vi.useFakeTimers()
  claim.mockClear()
  service = { host: { claim, say: vi.fn(), dataDir: () => '/nowhere' }, tell: () => {} } as unknown as RunningService
})
afterEach(() => void vi.useRealTimers())

function hears(kind: 'tool' | 'end', cwd: string, session = agent.session): void {
  hear(service, { ...agent, session, harness: 'codex', event: 'x', kind, cwd })
  checkClaims(service)
}

test('a claim is renewed while its agent works there, and given up when it has left', () => {
  expect(keepClaim(service, { root: '/app', ticket: 'Plan', ...agent }).body).toEqual({ ok: true, held: 1 })
  expect(keepClaim(service, { root: '/app', ticket: 'plan', ...agent }).body).toEqual({ ok: true, held: 1 })
  checkClaims(service)
  expect(claim).not.toHaveBeenCalled()
  hears('tool', '/app/src')
  hears('tool', '/app')
  // Two events, one call: the second comes within the 300,000 ms for which a renewal is recent.
  // The ticket is `plan` because the second claim replaced the first under the same lower-case
  // key.
  expect(claim.mock.calls).toEqual([['/app', 'plan', agent, false]])
  vi.advanceTimersByTime(300_000)
  checkClaims(service)
  expect(claim).toHaveBeenCalledTimes(2)
  hears('tool', '/elsewhere')
  hears('end', '/elsewhere')
  expect(claim.mock.calls.slice(2)).toEqual([['/app', 'plan', agent, true]])
})

test('another session of the same agent does not keep the claim of one that ended', () => {
  hears('tool', '/app', 'other')
  // Its own session is not known yet, so the other one counts as working here and the claim starts
  // as just renewed; that is why the next event sends nothing.
  keepClaim(service, { root: '/app', ticket: 'plan', ...agent })
  hears('tool', '/app')
  hears('end', '/app')
  expect(claim.mock.calls).toEqual([['/app', 'plan', agent, true]])
})

test('the claim of an agent that was killed is left to lapse, and renewed for one that goes on', () => {
  keepClaim(service, { root: '/app', ticket: 'plan', ...agent })
  hears('tool', '/app')
  vi.advanceTimersByTime(3_600_000)
  checkClaims(service)
  expect(claim).toHaveBeenCalledTimes(1)
  hears('tool', '/app')
  expect(claim.mock.calls[1]).toEqual(['/app', 'plan', agent, false])
})

test('an agent that was silent for a day holds nothing any more', () => {
  keepClaim(service, { root: '/app', ticket: 'plan', ...agent })
  hears('tool', '/app')
  vi.advanceTimersByTime(24 * 3_600_000)
  checkClaims(service)
  expect(claim).toHaveBeenLastCalledWith('/app', 'plan', agent, true)
})

test('a claim that somebody else has taken meanwhile does not come back by itself', async () => {
  keepClaim(service, { root: '/app', ticket: 'plan', ...agent })
  claim.mockResolvedValueOnce(false)
  hears('tool', '/app')
  // The async form also lets the promise callback run in which the refused claim is dropped.
  await vi.advanceTimersByTimeAsync(600_000)
  checkClaims(service)
  expect(claim).toHaveBeenCalledTimes(1)
})

test('a session does not take up the claims of one that was never seen at work', () => {
  keepClaim(service, { root: '/app', ticket: 'plan', ...agent })
  // A claim never renewed is kept for 6 × 300,000 ms, half an hour, so after a day it is dropped
  // before the new session can renew it.
  vi.advanceTimersByTime(24 * 3_600_000)
  hears('tool', '/app')
  expect(claim).not.toHaveBeenCalled()
})

test('a claim names its place, ticket and agent, and is let go when asked', () => {
  expect(keepClaim(service, { root: '/app', ticket: 'plan', client: 'codex' }).status).toBe(400)
  keepClaim(service, { root: '/app', ticket: 'plan', ...agent })
  expect(keepClaim(service, { root: '/app', ticket: 'PLAN', ...agent, release: true }).body).toEqual({
    ok: true,
    held: 0,
  })
})
