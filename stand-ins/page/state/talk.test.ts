/*
 * Feeds the talk state from a pretended engine whose one thread grows between refreshes, and
 * checks the news mark and the words read aloud. Visiting the talk screen marks posts as heard, so
 * the order of steps matters.
 */
import { expect, test } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'
import type { Entry, ProjectsState } from '../bridge.ts'

test('what others say while the window is open is news and read out once, whatever their clocks say', async () => {
  const said = (seq: number, at: number, mine = false) =>
    ({ id: String(seq), author: { kind: 'person', name: 'Åsa <asa@example.org>' }, seq, at, mine }) as Entry
  const thread = { tk: '1', level: 'file', key: 'repo:plans/図面.txt' }
  const entries = [said(1, 9_000)]
  const listed = { ok: true, threads: [thread] }
  pretendBrowser(
    {
      vaultThreadsKept: async () => ({ ok: true, threads: [{ thread, entries: [...entries] }], unsent: [] }),
      vaultThreads: async () => listed,
      vaultClaims: async () => ({ ok: false }),
      vaultTagMarks: async () => ({ ok: false }),
      vaultTagCounts: async () => ({ ok: false }),
      vaultPresence: async () => ({ ok: false }),
    },
    { project: '/plans' },
  )
  const [{ isNews, refreshTalk }, { aloud }, { projects }, { go }] = await Promise.all([
    import('./talk.ts'),
    import('../read-aloud.ts'),
    import('./projects.ts'),
    import('./place.ts'),
  ])
  projects.value = { projects: [{ path: '/plans', repoId: 'repo', vaultAt: 1 }] } as unknown as ProjectsState
  await refreshTalk()
  // Post 1 is news but stays silent: nothing is read out before a first reading has set the mark
  // for it.
  expect([isNews.value, aloud.value]).toEqual([true, []])
  go('talk')
  expect(isNews.value).toBe(false)
  // Staying on the talk screen would mark post 2 as heard on arrival.
  go('changes')

  // Written off the net before the one that is there.
  entries.push(said(2, 5_000))
  await refreshTalk()
  await refreshTalk()
  // Post 2 has the earlier time, 5000 against 9000, but its count 2 is above 1. The second refresh
  // finds the mark at 2 and reads nothing again.
  expect([isNews.value, aloud.value]).toEqual([true, ['Åsa said something about 図面.txt.']])
  go('talk')
  go('changes')
  entries.push(said(3, 10_000, true))
  await refreshTalk()
  expect([isNews.value, aloud.value.length]).toEqual([false, 1])
})
