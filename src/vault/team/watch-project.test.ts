import { expect, test, vi } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { projectClaim } from './claims.ts'
import { threadWrite } from './thread-write.ts'
import { watchProject } from './watch-project.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
const team = cloud.team('Pumps', 'ann@example.com:admin')

test('a watch tells each post once, in order, also of a burst and after a failed look', async () => {
  const { folder } = await hostedProject(cloud, ann, 'pump', { 'a.txt': 'x\n' }, { team })
  const valve = await hostedProject(cloud, ann, 'valve', { 'a.txt': 'x\n' }, { team })
  // The board tells its news in pages, which a watch has to follow.
  await cloud.switches({ boardPage: 2 })
  for (const text of ['a', 'b', 'c']) await threadWrite(folder, {}, `${text}, before the watch`)
  const lines: string[] = []
  const watching = watchProject(folder, line => lines.push(line), { forMs: 12_000 })
  const told = () => lines.map(line => /"(.*)"$/.exec(line)?.[1])
  const heard = (texts: string[]) => vi.waitFor(() => expect(told()).toEqual(texts), { timeout: 120_000, interval: 20 })
  const listens = async () =>
    expect((await cloud.requests()).some(({ path }) => path.endsWith('/board/bell'))).toBe(true)
  await vi.waitFor(listens, 120_000)

  const burst = ['1', '2', '3', '4', '5']
  for (const text of burst) await threadWrite(folder, {}, text)
  const at = Date.now()
  await heard(burst)
  expect(Date.now() - at).toBeLessThan(5000)

  await cloud.rule({ path: '/history', times: 1, status: 500, json: { message: 'not now' } })
  await threadWrite(folder, { path: 'a.txt' }, 'after a failure')
  await heard([...burst, 'after a failure'])
  // A claim rings too, as do the team's other projects, and neither is news of this one.
  await projectClaim(folder, 'a.txt')
  await threadWrite(valve.folder, { project: true }, 'of the valve')
  expect(await watching).toEqual({ ok: true, lines })
  expect(told()).toEqual([...burst, 'after a failure'])
})

test('a watch ends when the project is closed to whoever watches', async () => {
  const { folder } = await hostedProject(cloud, ann, 'mill', { 'a.txt': 'x\n' }, { team })
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const ended = vi.fn()
  void watchProject(folder, () => {}).then(ended)
  await cloud.change('badge', { team, email: 'ann@example.com', badge: null })
  await vi.waitFor(() => {
    vi.advanceTimersByTime(30_000)
    expect(ended).toHaveBeenCalledWith({ ok: false, error: 'sign in first' })
  }, 60_000)
  vi.useRealTimers()
})

test('only a hosted project can be watched', async () => {
  const error = 'watch listens to a hosted project: push it first (`quarn push`)'
  expect(await watchProject('/tmp', () => {})).toEqual({ ok: false, error })
})
