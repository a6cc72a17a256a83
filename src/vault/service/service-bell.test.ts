/*
 * Tests the bell of the background service in two ways. The first two tests open a real bell on a
 * hosted project, steer the cloud's answers with `cloud.rule`, and wait for the news that arrives.
 * The others feed `tagJournal` made-up rings, with no connection at all.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { startVault } from '../start.ts'
import { openServiceBell, tagJournal } from './service-bell.ts'

const cloud = await startCloud()

test('agents that have read more files than the vault takes are told with the latest of them', async () => {
  const { folder, id } = await hostedProject(cloud, member(cloud, 'Bob'), 'drawings', { 'a.txt': 'a' })
  startVault()
  const news = vi.fn()
  const bell = openServiceBell({ path: folder, name: 'drawings', repository: id }, news)
  await vi.waitFor(() => expect(bell.open).toBe(true), 120_000)
  const touched = Array.from({ length: 500 }, (_, at) => join(folder, 'x'.repeat(200), String(at)))
  const session = { session: 's', client: 'codex', cwd: folder, status: 'running' as const, startedAt: 1, at: 1 }
  // What was said before, and had to wait, does not come after it.
  await cloud.rule({ path: '/api/teams/', times: 1, delayMs: 500 })
  // Not awaited, so the second call overtakes it while the slowed request holds it up. `presence`
  // then sees that newer sessions were said and drops this post.
  const late = bell.presence!([{ ...session, files: [], touched: [join(folder, 'left.txt')] }])
  await bell.presence!([{ ...session, files: [], touched }])
  await late
  const latest = {
    sessions: [expect.objectContaining({ reading: expect.arrayContaining([`${'x'.repeat(200)}/499`]) })],
  }
  const heard = expect.objectContaining({
    kind: 'presence',
    msg: expect.objectContaining({ changed: [expect.objectContaining(latest)] }),
  })
  await vi.waitFor(() => expect(news).toHaveBeenCalledWith(heard), 5000)
  await bell.presence!([])
  const told = () => JSON.stringify(news.mock.calls)
  await vi.waitFor(() => expect(told()).toContain('"gone"'), 5000)
  // Searches all news so far, once the later "gone" has arrived, so a late post would have shown
  // up.
  expect(told()).not.toContain('left.txt')
  bell.close()
})

test('changes of tags that may have been missed are left for the vault to tell', async () => {
  const { folder, id } = await hostedProject(cloud, member(cloud, 'Ann'), 'plans', { 'a.txt': 'a' })
  startVault()
  const opened = vi.fn()
  const bell = openServiceBell({ path: folder, name: 'plans', repository: id }, ({ kind, error }) => {
    // Notes for each opening whether its news carried an error.
    if (kind === 'open') opened(error !== undefined)
  })
  await vi.waitFor(() => expect(opened.mock.calls).toEqual([[false]]), 120_000)
  expect(bell.tagsSince!(0)).toMatchObject({ since: 0 })
  // The vault asks for a new connection, and then has no answer for a moment.
  await cloud.rule({ method: 'GET', path: '/tags', status: 503 })
  await cloud.change('ring', { project: id, frame: { kind: 'reconnect' } })
  await vi.waitFor(() => expect(opened.mock.calls).toEqual([[false], [true]]), 120_000)
  expect(bell.open).toBe(true)
  // The new socket is open, but the failed refresh gave its journal no version to begin at, so it
  // answers null rather than an incomplete list.
  expect(bell.tagsSince!(0)).toBeNull()
  bell.close()
})

/**
 * `prev` is the version the ring follows on, `seq` the one it leads to.
 */
const ring = (prev: number, seq: number, ...changes: [string, unknown][]) => ({ kind: 'tags', prev, seq, changes })

test('a journal tells what changed since a version it knows', () => {
  const journal = tagJournal()
  expect(journal.since(0)).toBeNull()
  journal.beginAt(4)
  journal.add(ring(4, 5, ['a', 1], ['b', 1]))
  journal.add(ring(5, 7, ['a', 2]))
  // Both rings count. `a` was changed twice and appears once, with its later state.
  expect(journal.since(4)).toEqual({
    version: 7,
    since: 4,
    changes: [
      ['a', 2],
      ['b', 1],
    ],
  })
  expect(journal.since(5)?.changes).toEqual([['a', 2]])
  // An empty list means nothing changed, while null means the journal cannot tell.
  expect(journal.since(7)?.changes).toEqual([])
  expect([journal.since(3), journal.since(8)]).toEqual([null, null])

  // An older answer of the vault takes nothing back, and a ring that was missed begins anew.
  journal.beginAt(6)
  expect(journal.since(4)?.version).toBe(7)
  // It follows on 8 while the journal stands at 7, so the journal restarts at 9 and the ring's own
  // change is not kept.
  journal.add(ring(8, 9, ['c', 1]))
  expect(journal.since(7)).toBeNull()
  expect(journal.since(9)?.changes).toEqual([])
})

test('a long journal forgets its oldest entry', () => {
  const journal = tagJournal()
  journal.beginAt(0)
  // One more than the 2000 entries that are kept: the first is dropped and the base moves from 0
  // to 1.
  for (let seq = 1; seq <= 2001; seq++) journal.add(ring(seq - 1, seq, ['a', seq]))
  expect(journal.since(0)).toBeNull()
  expect(journal.since(1)).toEqual({ version: 2001, since: 1, changes: [['a', 2001]] })
})
