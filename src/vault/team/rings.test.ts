/*
 * Follows a board listener through both of its sources, the background service and the vault's own
 * socket. A fake service plays the first, and posts written to the test cloud ring the second.
 * Team and person are shared, so each test stops its listener and ends its service before the next
 * one starts.
 */
import { expect, test, vi } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { fakeService } from '../../../test/support/fake-service.ts'
import { become } from '../../../test/support/person.ts'
import { onBoardRings, type Ring } from './rings.ts'
import { teamThreadWrite } from './thread-write.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
become(ann)
const team = cloud.team('Pumps', 'ann@example.com:admin')

test('rings go on when the background service is replaced, and when none comes back', async () => {
  const rings: Ring[] = []
  const heard = (count: number) => vi.waitFor(() => expect(rings).toHaveLength(count), 120_000)
  const first = await fakeService(ann)
  const stop = await onBoardRings(team, ring => rings.push(ring))
  await heard(1)
  const news = (team: string, text: string) => ({
    kind: 'ring',
    news: { kind: 'threads', msg: { kind: 'threads', team, text } },
  })
  // Told before 'first', so a ring let through for another team would take its place in the list.
  first.tell(news('another', 'no'))
  first.tell(news(team, 'first'))
  await heard(2)

  first.end()
  // Has to be up before the listener looks again, one second after the loss, or it would turn to
  // the vault itself.
  const second = await fakeService(ann)
  await heard(3)
  second.tell(news(team, 'second'))
  await heard(4)

  second.end()
  await heard(5)
  await teamThreadWrite(team, {}, 'heard at the vault itself')
  await heard(6)
  expect(rings).toMatchObject([
    { kind: 'open' },
    { text: 'first' },
    { kind: 'open' },
    { text: 'second' },
    { kind: 'open' },
    { kind: 'threads', entries: [{ entry: { text: 'heard at the vault itself' } }] },
  ])
  stop()
  await teamThreadWrite(team, {}, 'nobody listens')
  expect(rings).toHaveLength(6)
})

test("a background service that hears another account's news is not listened to", async () => {
  const service = await fakeService(ann, { '/v1/status': { account: 'somebody else' } })
  const heard = vi.fn()
  const stop = await onBoardRings(team, heard)
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith({ kind: 'open' }), 120_000)
  // The fake service tells nothing here, so the second call can only come over the vault's own
  // socket.
  await teamThreadWrite(team, {}, 'for Ann')
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(2), 120_000)
  stop()
  service.end()
})

test('while the background service has no line to the vault, whoever listens looks again and again', async () => {
  const service = await fakeService(ann, { '/v1/status': { projects: [{ open: false }] } })
  const heard = vi.fn()
  const stop = await onBoardRings(team, heard, 20)
  // A new connection accounts for one `open`; more than three show that the look every 20 ms
  // repeats it.
  await vi.waitFor(() => expect(heard.mock.calls.length).toBeGreaterThan(3), 120_000)
  stop()
  service.end()
})
