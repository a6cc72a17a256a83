import { join } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { cloudClient } from '../../../test/support/cloud-client.ts'
import { writeAt } from '../../../test/support/folder-with.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { become, type Person } from '../../../test/support/person.ts'
import { BOARD_CLOSED, boardFetch } from '../cloud/team-requests.ts'
import { clearVaultJwt } from '../cloud/token-cache.ts'
import { commitPaths } from '../index.ts'
import { resetForTests as forgetTeams } from '../projects/hosted-project.ts'
import { threadClock, threadDelete, threadPin, threadRemove } from './change-posts.ts'
import { keepThread } from './kept-threads.ts'
import { httpThreadPost, sendWaitingPosts } from './outbox.ts'
import { threadBy } from './posts-by-author.ts'
import { askBatchEarly, batchAtTransfer, threadsBatch } from './since-start.ts'
import { boardDirOf } from './team-board.ts'
import { projectSwarmRule } from './team-rules.ts'
import { projectThreads, projectThreadsKept, teamThreadRead, threadRead, threadsUphill } from './thread-read.ts'
import { targetName } from './thread-target.ts'
import { threadWait } from './thread-wait.ts'
import { teamThreadWrite, threadWrite } from './thread-write.ts'

vi.mock('./outbox.ts', { spy: true })
const cloud = await startCloud()
const [ann, bob, vera] = ['Ann', 'Bob', 'Vera'].map(name => member(cloud, name)) as [Person, Person, Person]
const team = cloud.team('Pumps', 'ann@example.com:admin', 'bob@example.com:editor', 'vera@example.com:visitor')
let root = ''
let id = ''

beforeAll(async () => {
  ;({ folder: root, id } = await hostedProject(cloud, ann, 'pump', { 'src/app/main.c': 'x\n' }, { team }))
})

/** What somebody wrote in a thread; fails when it was not posted. */
async function posted(target: Parameters<typeof threadWrite>[1], text: string, options = {}): Promise<string> {
  const written = await threadWrite(root, target, text, options)
  expect(written).toMatchObject({ ok: true, seq: expect.any(Number) })
  expect(written).not.toHaveProperty('queued')
  return written.ok ? written.id : ''
}

const texts = (read: Awaited<ReturnType<typeof threadRead>>) =>
  read.ok ? read.entries.map(({ text }) => text) : read.error

test('threads lie on the team, the project, its folders and files, and a path hears of all above it', async () => {
  const places = [{ path: 'src/app/main.c' }, { path: 'src/app' }, { path: 'src' }, { project: true }, {}]
  for (const place of places) await posted(place, JSON.stringify(place))
  for (const place of places) expect(texts(await threadRead(root, place))).toEqual([JSON.stringify(place)])
  const lines = await threadsUphill(root, 'src/app/main.c')
  expect(lines.map(line => /on (.*), Ann \(person\), branch main save 1: /.exec(line)?.[1])).toEqual([
    'src/app/main.c',
    'src/app',
    'src',
    'the project',
  ])
  const listed = await projectThreads(root)
  expect(listed.ok && listed.threads.map(({ level }) => level).sort()).toEqual(
    ['file', 'folder', 'folder', 'project', 'team'].sort(),
  )
})

test('a post is pinned, ended, hidden and erased, and a thread named and deleted', async () => {
  const target = { path: 'life.txt' }
  const [a, b, c, d] = [
    await posted(target, 'a', { title: 'Life' }),
    await posted(target, 'b'),
    await posted(target, 'c'),
    await posted(target, 'd', { expires: '90m' }),
  ]
  for (const post of [a, b, c]) await threadPin(root, target, post, true)
  expect(await threadPin(root, target, ` ${d} `, true)).toMatchObject({ pinned: [d, c, b], unpinned: a })
  expect(await threadClock(root, target, { expire: true }, { entry: a })).toMatchObject({ ok: true })
  expect(await threadDelete(root, target, b)).toMatchObject({ ok: true })
  expect(await threadRemove(root, target, c)).toMatchObject({ removed: true, note: expect.stringContaining('erased') })
  const read = await threadRead(root, target)
  expect(read).toMatchObject({ thread: { meta: { title: 'Life' }, pinned: [d] }, more: false })
  expect(texts(read)).toEqual(['d'])
  expect(texts(await threadRead(root, target, { hidden: true }))).toEqual(['a', 'b', 'd'])
  expect(await threadRemove(root, target, c)).toMatchObject({ ok: false, code: 'no_entry' })
  expect(await threadDelete(root, target, null)).toMatchObject({ thread: { hidden: true } })
  expect(texts(await threadRead(root, target))).toEqual([])
})

test.each<[string, () => Promise<unknown>, string]>([
  ['no text', () => threadWrite(root, {}, ' \n'), "say something: the entry's text"],
  ['59 seconds', () => threadWrite(root, {}, 'x', { expires: '59s' }), '"59s" is not a time an entry can last'],
  ['half a ms', () => threadWrite(root, {}, 'x', { expires: 90_000.5 }), '"90000.5" is not a time an entry can last'],
  ['401 days', () => threadClock(root, {}, { expires: '401d' }), '"401d" is not a time a thread can last'],
  ['no post', () => threadPin(root, {}, ' ', true), 'name the post to pin'],
  ['no post to end', () => threadClock(root, {}, { expire: true }, { entry: '' }), 'name the post'],
  ['an empty post to hide', () => threadDelete(root, {}, ''), 'post'],
  ['a path outside', () => threadRead(root, { path: '../x' }), '../x is not inside this project'],
  ['a long name', () => threadBy(root, 'x'.repeat(81)), "--by takes an author's name"],
  ['no project', () => threadRead('/tmp', {}), "the board is the team's of a hosted project"],
  ['no team', () => teamThreadRead('a.b', {}), "a.b is not a team's id"],
  ['no such project', () => teamThreadWrite(team, { project: 'f'.repeat(32) }, 'x'), 'no such project on this board'],
])('%s is refused in words', async (_, ask, words) => {
  expect(await ask()).toMatchObject({ ok: false, error: expect.stringContaining(words) })
})

test('while the vault is out of reach for longer than a token lives, posts wait here and threads are read as kept', async () => {
  const target = { path: 'away.txt' }
  for (const text of ['long before', 'before']) await posted(target, text)
  expect(texts(await threadRead(root, target))).toEqual(['long before', 'before'])
  expect(texts(await threadRead(root, target, { limit: 1 }))).toEqual(['before'])
  await cloud.rule({ path: '/board', times: 1, status: 429 })
  expect(await threadWrite(root, target, 'to a busy vault')).toMatchObject({ queued: true, waiting: 1 })
  await cloud.rule({ path: '/board', times: 1, html: '<h1>Welcome to the hotel</h1>' })
  expect(await threadRead(root, target)).toMatchObject({ offline: {} })
  await cloud.kill()
  clearVaultJwt()
  forgetTeams()
  const written = await threadWrite(root, target, 'meanwhile')
  expect(written).toMatchObject({ queued: true, waiting: 2, thread: { level: 'file', key: `${id}:away.txt` } })
  const read = await threadRead(root, target)
  expect(read).toMatchObject({ offline: { fetchedAt: expect.any(Number) } })
  expect(texts(read)).toEqual(['long before', 'before'])
  expect(await threadRead(root, target, { before: '1' })).toMatchObject({ ok: false })
  await cloud.start()

  expect(await sendWaitingPosts(root)).toMatchObject({ sent: 2, left: 0 })
  expect(await sendWaitingPosts(root)).toBeNull()
  const after = await threadRead(root, target)
  expect(texts(after)).toEqual(['long before', 'before', 'to a busy vault', 'meanwhile'])
  // Its writer knows the post by the id that it had while it waited.
  expect(after.ok && after.entries[3]!.sentAs).toBe(written.ok && written.id)
  const kept = await projectThreadsKept(root)
  expect(kept.ok && kept.threads.map(({ thread }) => thread.label)).toContain('away.txt')
})

test('what is written while a copy syncs is news after it', async () => {
  askBatchEarly(root, id)
  const before = await threadsBatch(id)
  await posted({}, 'meanwhile')
  expect(await batchAtTransfer(root, id)).toBe(before)
})

test('a visitor of the team reads and writes nothing on its board, and nothing waits', async () => {
  become(vera)
  const refusal = { ok: false, error: BOARD_CLOSED }
  expect(await teamThreadWrite(team, {}, 'may I?')).toEqual(refusal)
  keepThread(boardDirOf(team), targetName({}), { tk: 't', level: 'team', key: team }, [])
  expect(await teamThreadRead(team, {})).toEqual(refusal)
  become(ann)
})

test('a token that has just become stale is asked for again', async () => {
  await cloud.switches({ staleTokens: { times: 1, changed: false, retryAfterS: null } })
  await posted({}, 'with a fresh one')
})

test('what a copy lacks is said of the posts that were written about it', async () => {
  const target = { path: 'src' }
  writeAt(join(root, 'new.txt'), 'new\n')
  expect(await commitPaths(root, undefined, 'new')).toMatchObject({ ok: true, number: 2 })
  await posted(target, 'about #2')
  const read = await threadRead(root, target)
  expect(read.ok && read.entries.at(-1)).toMatchObject({ save: { number: 2 } })
  expect(read.ok && read.entries.at(-1)).not.toHaveProperty('notHere')
  const fromElsewhere = {
    op: 'elsewhere',
    on: { project: id, path: 'src' },
    by: 'person',
    text: 'about #9',
    at: Date.now(),
    position: { signature: 'f'.repeat(64), number: 9 },
  }
  await boardFetch(team, { method: 'POST', body: { calls: [fromElsewhere] } })
  const again = await threadRead(root, target)
  expect(again.ok && again.entries.at(-1)).toMatchObject({ notHere: expect.stringMatching(/^written at save 9 on/) })
})

test('a wait ends with what somebody else wrote, as soon as it is there', async () => {
  const target = { path: 'wait.txt' }
  const bobWrites = async (text: string) => {
    become(bob)
    await teamThreadWrite(team, { project: id, path: 'wait.txt' }, text)
    become(ann)
  }
  await posted(target, 'mine')
  await bobWrites('an answer')
  expect(await threadWait(root, target, { forMs: 5000 })).toMatchObject({ entries: [{ text: 'an answer' }] })
  expect(await threadWait(root, target, { forMs: 1000 })).toMatchObject({ entries: [], timedOut: true })
  // Another agent on the same computer is somebody else, too.
  await posted(target, 'mine again')
  process.env.AI_AGENT = 'helper'
  await posted(target, 'from the helper')
  delete process.env.AI_AGENT
  expect(await threadWait(root, target, { forMs: 5000 })).toMatchObject({ entries: [{ text: 'from the helper' }] })
  // Bob writes on a computer of his own from here on: this process goes on listening as Ann.
  const { ask, token } = cloudClient(cloud)
  const his = await token(cloud.account('Bob'), { team })
  const on = { project: id, path: 'wait.txt' }
  const hePosts = async (text: string) => {
    const call = { op: text, on, by: 'person', text: `${text}\u001b[2J`, at: Date.now() }
    expect(await ask(his, 'POST', `/v1/teams/${team}/board`, { calls: [call] })).toMatchObject({ status: 200 })
  }
  await cloud.clear()
  const waiting = threadWait(root, target, { forMs: 20_000 })
  const listens = async () =>
    expect((await cloud.requests()).some(({ path }) => path.endsWith('/board/bell'))).toBe(true)
  await vi.waitFor(listens, 120_000)
  await posted(target, 'mine, at another terminal')
  await hePosts('another')
  const at = Date.now()
  expect(await waiting).toMatchObject({ entries: [{ text: 'another', author: { name: 'Bob' } }] })
  expect(Date.now() - at).toBeLessThan(5000)
  // What comes before the next wait is not missed.
  await hePosts('and one more')
  expect(await threadWait(root, target, { forMs: 5000 })).toMatchObject({ entries: [{ text: 'and one more' }] })
  const lost = threadWait(root, target, { forMs: 1000 })
  await vi.waitFor(listens, 120_000)
  await cloud.kill()
  expect(await lost).toMatchObject({ timedOut: true, offline: {} })
  await cloud.start()
})

test("of what was written off the net, or with a clock ahead, a wait hands over each post once, and none of one's own", async () => {
  const target = { path: 'clocks.txt' }
  const { ask, token } = cloudClient(cloud)
  const [hers, his] = [await token(cloud.account('Ann'), { team }), await token(cloud.account('Bob'), { team })]
  const elsewhere = async (jwt: string, text: string, at: number) => {
    const call = { op: `clocks ${text}`, on: { project: id, ...target }, by: 'person', text, at }
    const { json } = await ask(jwt, 'POST', `/v1/teams/${team}/board`, { calls: [call] })
    return (json.answers as { id: string }[])[0]!.id
  }
  const next = async (forMs = 20_000) => {
    const waited = await threadWait(root, target, { forMs })
    return waited.ok && waited.entries.map(({ text }) => text)
  }
  await posted(target, 'mine')
  const ahead = await elsewhere(his, 'tomorrow', Date.now() + 86_400_000)
  expect(await next()).toEqual(['tomorrow'])
  await threadRemove(root, target, ahead)
  await elsewhere(his, 'written yesterday', Date.now() - 86_400_000)
  expect(await next()).toEqual(['written yesterday'])
  await elsewhere(hers, 'from my other computer', Date.now())
  expect(await next(1000)).toEqual([])

  await cloud.rule({ path: '/board', times: 1, status: 503 })
  expect(await threadWrite(root, target, 'while away')).toMatchObject({ queued: true })
  await elsewhere(his, 'meanwhile', Date.now())
  await sendWaitingPosts(root)
  expect(await next()).toEqual(['meanwhile'])
  expect(await next(1000)).toEqual([])
})

test('what cannot be read of a team is told as little as may be', async () => {
  expect(await projectSwarmRule('f'.repeat(32))).toBe('files')
})

test('a post on which the vault alone fails waits', async () => {
  vi.mocked(httpThreadPost).mockReturnValueOnce(async calls => ({
    answers: calls.map(() => ({ waits: true as const })),
  }))
  expect(await threadWrite(root, {}, 'kept')).toMatchObject({ ok: true, queued: true })
})
