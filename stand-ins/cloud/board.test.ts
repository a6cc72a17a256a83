/*
 * Tests the board over HTTP and its bell, against one cloud started for the whole run. Ann owns
 * the team and Ben is an editor, so the pair covers what an admin may do and what only a post's
 * writer may. The tests share one team, one project and the posts made so far; most keep to a path
 * of their own so that their pages hold nothing else. `post` sends a batch of one entry, while
 * `change` sends a bare call, which the board treats as a change of what is there.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, expect, test } from 'vitest'
import { startCloud } from '../../test/support/cloud.ts'
import { cloudClient, type Json } from '../../test/support/cloud-client.ts'

const cloud = await startCloud()
const { ask, token, publish, listen } = cloudClient(cloud)
const ann = cloud.account('Ann')
const ben = cloud.account('Ben')
const team = cloud.team('Board', `${ann.email}:owner`, `${ben.email}:editor`)
const board = `/v1/teams/${team}/board`
const { id } = await publish(ann, { 'art/b.txt': 'two' }, { team })
const hers = await token(ann, { team })
const his = await token(ben, { team })
/**
 * The name ends in a dash and three hex digits, the ending that a search by author may leave out.
 */
const agent = { client: 'coder', session: 's1', name: 'amber-otter-3f2' }
/**
 * Makes each op differ from those before it. A repeated op would get the earlier answer back and
 * write nothing.
 */
let calls = 0

afterEach(() => cloud.clear())

async function post(jwt: string, fields: Json): Promise<Json> {
  const call = { op: `post ${++calls}`, on: {}, text: 'hello', at: 1234, by: 'person', ...fields }
  const { json } = await ask(jwt, 'POST', board, { calls: [call] })
  // A refused post comes back here as an object too, since the batch as a whole is answered with
  // 200.
  return (json.answers as Json[])[0]!
}

const change = (jwt: string, fields: Json) => {
  return ask(jwt, 'POST', board, { op: `change ${++calls}`, by: 'person', ...fields })
}

const textsOf = async (query: string) => {
  const { json } = await ask(hers, 'GET', `${board}?${query}`)
  // A single thread gives plain entries; reads across the whole board wrap each one as `{ thread,
  // entry }`.
  return (json.entries as Json[]).map(one => (one.entry as Json | undefined)?.text ?? one.text)
}

test('a token for the board of one team opens no other', async () => {
  const other = cloud.team('Other', `${ben.email}:owner`)
  expect((await ask(await token(ben, { team: other }), 'GET', board)).status).toBe(403)
  expect((await ask(his, 'GET', board)).status).toBe(200)
})

test('a path has one thread, however it is named and whatever it was taken for', async () => {
  // The number 1 needs this to be the team's first agent session, so no test that posts as an
  // agent may go before it. The level is a folder because `art/b.txt` was published beneath it.
  const first = await post(hers, { on: { project: id, path: 'art' }, by: 'agent', agent })
  expect(first).toMatchObject({ ok: true, number: 1, thread: { level: 'folder', label: 'art' } })
  const { tk } = first.thread as Json
  // The slash at the end is trimmed, and file and folder count as the same kind when the `tk` is
  // made, so all three lead to one thread.
  for (const query of [`project=${id}&path=art/`, `level=folder&key=${id}:art`, `level=file&key=${id}:art`]) {
    const { json } = await ask(his, 'GET', `${board}?${query}`)
    expect(json).toMatchObject({
      thread: { tk },
      entries: [{ id: first.id, at: 1234, branch: { name: 'main' }, author: { of: 'Ann', number: 1 } }],
    })
  }
})

test('a post from a branch that was never sent is told as from there', async () => {
  // The id is unknown to the vault, so the name must come from the call; without `branchName` the
  // post would be told as from main.
  await post(hers, { on: { project: id, path: 'apart' }, branch: 'f'.repeat(32), branchName: 'draft' })
  const { json } = await ask(his, 'GET', `${board}?project=${id}&path=apart`)
  expect(json.entries).toMatchObject([{ branch: { name: 'draft' } }])
})

test("nobody gives a path's thread the name of another path", async () => {
  const on = { level: 'file', key: `${id}:Plan.txt` }
  // A label is kept only if it equals the path apart from case: `plan.txt` would stay, `other.txt`
  // gives way to the path.
  expect(await post(his, { on: { ...on, label: 'other.txt' } })).toMatchObject({ thread: { label: 'Plan.txt' } })
})

test('a fourth pin pushes the oldest out, and everybody hears of each', async () => {
  // Opened before the first post, so that the frames of all the posts and pins below can reach it.
  const bell = await listen(his, `${board}/bell`)
  const on = { project: id }
  const ids: unknown[] = []
  for (const text of ['one', 'two', 'three', 'four']) ids.push((await post(hers, { on, text })).id)
  // Pinned in the order one, two, three, which leaves [three, two, one]; the fourth then drops
  // `one`.
  for (const entry of ids.slice(0, 3)) await change(hers, { on, entry, pin: true })
  const fourth = await change(his, { on, entry: ids[3], pin: true })
  expect(fourth.json).toMatchObject({ ok: true, pinned: [ids[3], ids[2], ids[1]], unpinned: ids[0] })
  const rung = await bell.until('threads', ({ entries }) => JSON.stringify(entries ?? '').includes('"text":"four"'))
  const read = await ask(his, 'GET', `${board}?project=${id}&limit=1`)
  // The frame goes to everybody and was rung before the pin, so it has neither `mine` nor
  // `pinned`. `toEqual` takes undefined as absent, which removes both from the read entry.
  expect((rung.entries as Json[])[0]!.entry).toEqual({
    ...(read.json.entries as Json[]).at(-1),
    mine: undefined,
    pinned: undefined,
  })
  const hides = [{ id: ids[3], pinned: true }]
  expect(
    await bell.until('threads', frame => JSON.stringify(frame.hides ?? '').includes(String(ids[3]))),
  ).toMatchObject({
    hides,
  })
})

test('the first page begins with what is pinned, however old, and tells each reader which posts are theirs', async () => {
  const on = { project: id, path: 'pins' }
  const posts = [await post(hers, { on, text: 'rules' })]
  for (const text of ['a', 'b', 'c']) posts.push(await post(his, { on, text }))
  await change(hers, { on, entry: posts[0]!.id, pin: true })
  const read = async (more: string) =>
    (await ask(his, 'GET', `${board}?project=${id}&path=pins&limit=2${more}`)).json as {
      entries: Json[]
      before: string
    }
  const first = await read('')
  // Three entries in spite of a limit of 2: the pin is added ahead of the two newest posts.
  expect(first.entries).toMatchObject([
    { text: 'rules', pinned: true, mine: false },
    { text: 'b', mine: true },
    { text: 'c' },
  ])
  // The pinned post appears again at its own place, as the older page holds the two entries before
  // `b`.
  expect((await read(`&before=${first.before}`)).entries.map(({ text }) => text)).toEqual(['rules', 'a'])
})

test('what is hidden, erased or at its end is no longer told, and only its writer or an admin does that', async () => {
  const on = { project: id, path: 'art/b.txt' }
  const query = `project=${id}&path=art/b.txt`
  const [a, b, c] = [
    await post(hers, { on, text: 'a' }),
    await post(his, { on, text: 'b' }),
    await post(his, { on, text: 'c' }),
  ]
  expect((await change(his, { on, hide: a.id })).json).toMatchObject({ ok: false, code: 'not_yours' })
  expect((await change(his, { on, hide: b.id })).status).toBe(200)
  expect((await change(hers, { on, remove: c.id })).status).toBe(200)
  expect(await textsOf(query)).toEqual(['a'])
  // `b` was hidden and its row is still there; `c` was erased and cannot be asked for.
  expect(await textsOf(`${query}&hidden=1`)).toEqual(['a', 'b'])
  expect((await change(hers, { on, entry: a.id, expireNow: true })).status).toBe(200)
  expect(await textsOf(query)).toEqual([])
  expect((await change(hers, { on, entry: a.id, keep: true })).status).toBe(200)
  expect(await textsOf(query)).toEqual(['a'])
  expect((await change(his, { on, delete: true })).json).toMatchObject({ ok: false, code: 'not_yours' })
  expect((await change(hers, { on, delete: true })).json).toMatchObject({ thread: { hidden: true } })
  expect(await textsOf(query)).toEqual([])
  await post(his, { on, text: 'anew' })
  // `a` was on show until the thread was deleted. Writing again marks the old posts hidden, so it
  // does not return with the new thread.
  expect(await textsOf(query)).toEqual(['anew'])
})

test('the news since a batch, read page by page, are whole and told once, and outlive a kill', async () => {
  // A number beyond any entry gives no news, just the version to start from.
  const { version } = (await ask(hers, 'GET', `${board}?since=999999999999999`)).json
  for (let place = 0; place < 5; place++) await post(hers, { text: `news ${place}`, on: { project: id } })
  const clock = await change(hers, { on: { project: id }, expiresIn: 3_600_000 })
  await cloud.kill()
  await cloud.start()
  await cloud.switches({ boardPage: 2 })
  const told: Json[] = []
  const clocks: Json[] = []
  // Five posts at two a page need several rounds, each going on from the version that the last one
  // told. A page that skipped or repeated at its edge would show in the lists below.
  for (let since = version, more = true; more; ) {
    const { json } = await ask(hers, 'GET', `${board}?since=${since}`)
    told.push(...(json.entries as Json[]))
    clocks.push(...(json.clocks as Json[]))
    since = json.version
    more = json.more === true
  }
  expect(told.map(({ entry }) => (entry as Json).text)).toEqual([0, 1, 2, 3, 4].map(place => `news ${place}`))
  expect(clocks).toMatchObject([{ seq: clock.json.seq, thread: { level: 'project' } }])
  // Needs the tests above to have run: this one writes only to the project's thread, and a full
  // page of two with a `next` takes more threads than that.
  expect((await ask(hers, 'GET', `${board}?list=1`)).json).toMatchObject({
    threads: [{}, {}],
    next: expect.any(String),
  })
})

test('posts sent again and again while the cloud is killed land once each, in order', async () => {
  const on = { project: id, path: 'kills' }
  const send = async (place: number) => {
    // The ops are fixed by place and part and do not use the counter, so a batch sent again
    // carries the same ones and is answered from what was kept.
    const batch = [0, 1, 2].map(part => ({ op: `kill ${place} ${part}`, on, text: `${place} ${part}`, by: 'person' }))
    for (;;) {
      // A kill may break the connection before or after the batch was written, and the sender
      // cannot tell which. It repeats until it gets a 200, and only then does the next batch go
      // out, which keeps the order.
      const answer = await ask(his, 'POST', board, { calls: batch }).catch(() => undefined)
      if (answer?.status === 200) return
      await wait(20)
    }
  }
  const all = (async () => {
    for (let place = 0; place < 40; place++) await send(place)
  })()
  for (let kills = 0; kills < 4; kills++) {
    await wait(30)
    await cloud.kill()
    await cloud.start()
  }
  await all
  // 40 batches of 3 make 120 posts; place 4, for example, is `1 1`. The limit of 500 lets one page
  // hold them all, so a lost or doubled post would show.
  const sent = Array.from({ length: 120 }, (_, place) => `${Math.floor(place / 3)} ${place % 3}`)
  expect(await textsOf(`project=${id}&path=kills&limit=500`)).toEqual(sent)
})

test('an author is found by the name of one session or of all, by number, and as a person', async () => {
  const on = { project: id, path: 'authors' }
  await post(hers, { on, by: 'agent', agent, text: 'first session' })
  const second = { ...agent, session: 's2', name: 'amber-otter-aaa' }
  const { number } = await post(hers, { on, by: 'agent', agent: second, text: 'second session' })
  await post(his, { on, text: 'a person' })
  // Pages are told oldest first, so the last one is the author's newest post. The name is encoded
  // because a bare `#` would cut off the rest of the query.
  const lastBy = async (name: string) => (await textsOf(`by=${encodeURIComponent(name)}`)).at(-1)
  expect(await lastBy('amber-otter-3f2')).toBe('first session')
  expect(await lastBy('Amber-Otter')).toBe('second session')
  expect(await lastBy(`#${number}`)).toBe('second session')
  // The number belongs to an agent of Ann's, so asking for it as Ben's finds nothing.
  expect(await lastBy(`Ben#${number}`)).toBeUndefined()
  expect(await lastBy('ben')).toBe('a person')
})
