/*
 * Drives followTick one tick at a time for a single project, '/a', and checks when an owed push is
 * tried, put off or given up. Each case sets up a runtime entry and a listed project record, tells
 * the mocked autoPush what to answer, then looks at what the tick left on both. Time moves only
 * when a case sets the clock, so waits are exact numbers. The last case checks the wait
 * calculation by itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { autoPush } from '../copy/transfer/auto-push.ts'
import type { PushResult } from '../copy/transfer/push-with-merge.ts'
import { pushRun } from '../engine/output/push-output.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import { loadProjects, resetForTests, saveProjects } from '../projects/projects-file.ts'
import { vaultReachable } from '../projects/wait-for-cloud.ts'
import { type ProjectRuntime, runtime } from '../turns/runtime.ts'
import { followTick, resetForTests as forgetFollows, pushRetryAfter } from './retry-pushes.ts'

// The push and the network answer what each case needs; both have their own tests against the real cloud.
vi.mock('../copy/transfer/auto-push.ts', () => ({ autoPush: vi.fn() }))
vi.mock('../projects/wait-for-cloud.ts', () => ({ vaultReachable: vi.fn(async () => true) }))

const NOW = 1_000_000_000
let entry: ProjectRuntime

beforeEach(() => {
  vi.stubEnv('VELLORAN_USER_DATA', tempFolder())
  // Only Date is faked: real timers and promises go on working, so the awaits inside followTick
  // still settle.
  vi.useFakeTimers({ toFake: ['Date'], now: NOW })
  resetForTests()
  // Every case lists the project with unpushedAt 5, so a refusal remembered from an earlier case
  // would make this one's saves look given up.
  forgetFollows()
  vi.mocked(autoPush).mockReset()
  entry = { status: 'ready', pushPending: true }
  runtime.set('/a', entry)
})
afterEach(() => void vi.useRealTimers())

/**
 * Without autoPush in the record the tick finds nothing owed by itself; only the entry's
 * pushPending then makes a push due.
 */
function listed(record: Partial<ProjectRecord> = {}): void {
  const file = loadProjects()
  file.projects.push({ path: '/a', name: 'a', addedAt: 1, unpushedAt: 5, ...record })
  saveProjects(file)
}

const answers = ({ ok = false, out = '', ...push }: Partial<PushResult>) =>
  vi.mocked(autoPush).mockResolvedValue({ ...pushRun({ ok, out }), ...push })
const record = () => loadProjects().projects[0]

// The second tick in each round falls inside the wait and must not push, hence 8 calls for 16
// ticks. The seventh delay would be 15 * 2^6 = 960 s and is capped at 600.
test('a push that fails is tried again after 15 s, then ever later up to 10 minutes', async () => {
  listed()
  answers({ out: 'broken' })
  const delays = []
  for (let n = 0; n < 8; n++) {
    await followTick('/a')
    delays.push(((entry.retryAt ?? 0) - Date.now()) / 1000)
    await followTick('/a')
    vi.setSystemTime(entry.retryAt ?? 0)
  }
  expect(delays).toEqual([15, 30, 60, 120, 240, 480, 600, 600])
  expect(autoPush).toHaveBeenCalledTimes(8)
  expect(entry.detail).toBe('saved here, but the upload was refused: broken')
  expect(record()).not.toHaveProperty('lastPush')
})

// After the step back the wait reads 86,415 s, more than the 600 s any real wait can last, so the
// push counts as due.
test('a push that failed before the clock was set back a day does not wait for that day', async () => {
  listed()
  answers({ out: 'broken' })
  await followTick('/a')
  vi.setSystemTime(NOW - 86_400_000)
  await followTick('/a')
  expect(autoPush).toHaveBeenCalledTimes(2)
})

test('a refusal says why, without what the engine told on the way', async () => {
  listed()
  const told = `Remote latest revision is ${'a'.repeat(64)}\nfast-forward merge has conflicts: sync and merge locally`
  answers({ out: `${told}\n[Error] plan.txt can't be merged\n` })
  await followTick('/a')
  expect(entry.detail).toBe("saved here, but the upload was refused: plan.txt can't be merged")
})

// The record needs a lastPush beforehand, since a result is written only over an existing one.
test('a push that went through ends the tries and every note of it', async () => {
  listed({ lastPush: { at: 1, state: 'queued' } })
  Object.assign(entry, { retryTries: 3, retryAt: NOW, detail: 'not pushed yet' })
  answers({ ok: true, merged: true })
  await followTick('/a')
  expect(entry).toEqual({ status: 'ready', busy: false, pushPending: false, retryTries: 0 })
  expect(record()).toMatchObject({ lastPush: { at: NOW, state: 'sent', outcome: 'merged' } })
})

// A clash ends the tries but returns before the record is touched, so 'queued' stays; a refusal
// overwrites it.
test.each([
  ['refused for good', { out: 'main_protected' }, { state: 'refused', outcome: 'refused' }, false],
  ['ended in a clash', { clash: { found: 'waiting' as const, files: [], words: '' } }, { state: 'queued' }, false],
  ['waits for its asker', { waiting: true }, { state: 'waiting', outcome: 'waiting' }, true],
])('a push that %s', async (_name, push, lastPush, pending) => {
  listed({ lastPush: { at: 1, state: 'queued' } })
  answers(push)
  await followTick('/a')
  expect(record()?.lastPush).toMatchObject(lastPush)
  expect(entry.pushPending).toBe(pending)
  if (pending) expect(entry).toMatchObject({ retryAt: NOW + 15_000, detail: expect.stringContaining('sign-in') })
})

// The first tick remembers unpushedAt 5 as refused, and the second finds the same value and leaves
// it alone.
test('a save that another process could not send is sent, unless the vault refused it', async () => {
  listed({ autoPush: true, vaultAt: 1 })
  delete entry.pushPending
  answers({ out: 'main_protected' })
  await followTick('/a')
  await followTick('/a')
  expect(autoPush).toHaveBeenCalledTimes(1)
})

test('a save that was to go by itself stays here once somebody has switched that off', async () => {
  listed({ autoPush: true, vaultAt: 1 })
  answers({ out: 'broken' })
  await followTick('/a')
  const file = loadProjects()
  delete file.projects[0]!.autoPush
  saveProjects(file)
  // The retry is due at this moment, so only the missing autoPush can hold the push back.
  vi.setSystemTime(entry.retryAt!)
  await followTick('/a')
  expect(autoPush).toHaveBeenCalledTimes(1)
  expect(entry).toEqual({ status: 'ready', busy: false, pushPending: false, retryTries: 0 })
})

test('nothing is tried while the project is busy or the vault out of reach', async () => {
  listed()
  entry.busy = true
  await followTick('/a')
  entry.busy = false
  vi.mocked(vaultReachable).mockResolvedValueOnce(false)
  await followTick('/a')
  // The assignment also answers true: the vault is reachable, but the project gets taken during
  // the look, which the second isDue check must catch.
  vi.mocked(vaultReachable).mockImplementationOnce(async () => (entry.busy = true))
  await followTick('/a')
  expect(autoPush).not.toHaveBeenCalled()
  expect(entry.retryTries).toBeUndefined()
})

test('others may save while a push is tried, which has the copy only to merge', async () => {
  listed()
  // Succeeds only if the entry is no longer busy when autoPush is called, that is, once
  // holdingCopy has let go.
  vi.mocked(autoPush).mockImplementationOnce(async () => pushRun({ ok: !entry.busy, out: '' }))
  await followTick('/a')
  expect(entry).toMatchObject({ busy: false, pushPending: false })
})

test('a push is tried again ever later, and not at all when that is no use', () => {
  expect([0, 1, 2, 5, 6, 7, 50].map(tries => pushRetryAfter(tries, false, false))).toEqual(
    [15, 15, 30, 240, 480, 600, 600].map(seconds => seconds * 1000),
  )
  expect([pushRetryAfter(1, true, false), pushRetryAfter(1, false, true)]).toEqual([null, null])
})
