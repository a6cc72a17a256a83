/*
 * Checks how the site's two lists become one list of projects missing here, and how the lister
 * caches that answer. The lister test is one long sequence over a hand-set clock, credential and
 * pending answer, so each step relies on the cache and call counts left by the steps before it.
 */
import { expect, test, vi } from 'vitest'
import { cloudLister, cloudOnlyOf, friendlyOf, type Shares } from './cloud-projects.ts'

const id = (letter: string) => letter.repeat(32)

test('cloud projects without a copy here, newest first, each once', () => {
  const shares: Shares = {
    projects: [
      { repositoryId: id('a'), name: 'here-abcdefghijkl' },
      { repositoryId: id('b'), name: 'mine-abcdefghijkl', updatedAt: 1_700_000_000 },
      { repositoryId: id('c') },
    ],
    received: [
      { repositoryId: id('b'), name: 'mine-abcdefghijkl', permission: 'write' },
      { repositoryId: id('d'), name: 'theirs-0a1b2c', displayName: ' Theirs ', since: 1_800_000_000_000, bytes: 5 },
    ],
  }
  // "a" is already here and "c" has no name, so both drop out. "b" is in both lists, but the own
  // projects are read first, hence no permission. Its time is below 1e12, so it is taken as
  // seconds and multiplied by 1000.
  expect(cloudOnlyOf(shares, new Set([id('a')]))).toEqual([
    {
      id: id('d'),
      name: 'Theirs',
      slug: 'theirs-0a1b2c',
      received: true,
      permission: 'read',
      updatedAt: 1_800_000_000_000,
      bytes: 5,
    },
    {
      id: id('b'),
      name: 'mine',
      slug: 'mine-abcdefghijkl',
      received: false,
      permission: null,
      updatedAt: 1_700_000_000_000,
      bytes: null,
    },
  ])
  // Eleven letters are no tail: only twelve letters or digits, or six hex digits, are cut off.
  expect(['x-0a1b2c', 'x-abcdefghijk'].map(friendlyOf)).toEqual(['x', 'x-abcdefghijk'])
})

test('the list is served from what is known, and asked for behind it', async () => {
  const source = { credential: 'ann', now: 0, answer: Promise.resolve<Shares>({ projects: [] }) }
  const fetchShares = vi.fn(() => source.answer)
  const changed = vi.fn()
  const credential = () => source.credential
  const list = cloudLister({ credential, fetchShares, coldWaitMs: 20, now: () => source.now, changed })
  let arrive: (shares: Shares) => void = () => {}
  source.answer = new Promise(resolve => void (arrive = resolve))
  expect(await list.get()).toEqual({ body: null, at: null })
  // Only the first call for a credential waits the 20 ms; this one joins the pending read and
  // returns at once.
  expect(await list.get()).toEqual({ body: null, at: null })
  expect(fetchShares).toHaveBeenCalledTimes(1)
  arrive({ received: [] })
  await vi.waitFor(async () => expect(await list.get()).toEqual({ body: { received: [] }, at: 0 }), 120_000)

  expect(changed).toHaveBeenCalledTimes(1)

  // Just past the 60 s for which a good answer holds, so the next call reads again behind the old
  // list.
  source.now = 61_000
  source.answer = Promise.reject(new Error('away'))
  await list.get()
  await vi.waitFor(
    async () => expect(await list.get()).toMatchObject({ body: { received: [] }, error: 'away' }),
    120_000,
  )
  // A failed read holds for 15 s, and the list from before it stays in place.
  source.now += 14_000
  await list.get()
  expect(fetchShares).toHaveBeenCalledTimes(2)
  expect(changed).toHaveBeenCalledTimes(1)

  source.answer = new Promise(resolve => void (arrive = resolve))
  const stale = list.get('fresh')
  // Changed before the answer arrives, so the list read for "ann" is dropped and not shown to
  // "ben".
  source.credential = 'ben'
  arrive({ projects: [{ repositoryId: id('a'), name: 'of ann' }] })
  expect(await stale).toEqual({ body: null, at: null })
  expect(await list.get('none')).toEqual({ body: null, at: null })
})
