/*
 * Puts calls into an outbox folder with spoolThreadCall, drains it, and checks which calls landed,
 * which still wait and which were refused. Where a test passes its own sender to drainThreadSpool,
 * it picks the board's answer itself; elsewhere teamThreadWrite and teamThreadRead go through the
 * test cloud. The cloud and Ann are shared by the whole run, so each test takes a temp folder or a
 * team of its own.
 */
import { once } from 'node:events'
import { readdirSync, readFileSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { compileModule, startModule } from '../../../test/support/module-process.ts'
import { become } from '../../../test/support/person.ts'
import { signInAs } from '../../../test/support/sign-in-as.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { resetForTests as signOut } from '../cloud/credential.ts'
import type { ThreadEntry } from './board-records.ts'
import {
  type Drained,
  drainThreadSpool,
  pastFailing,
  pendingThreadCalls,
  postsNotSent,
  type Sent,
  spooledThreadCalls,
  spoolThreadCall,
  unsentPosts,
  type WriteCall,
} from './outbox.ts'
import { boardDirOf } from './team-board.ts'
import { teamThreadRead } from './thread-read.ts'
import { teamThreadWrite } from './thread-write.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
become(ann)

/**
 * `at` also leads the file name, padded to 15 digits, and `op` follows it: call(7) lies in
 * 000000000000007-op-7.json.
 */
const call = (at: number, text = String(at)): WriteCall => ({ op: `op-${at}`, on: {}, by: 'person', text, at })
/**
 * Answers belong to calls by position, so a shorter list leaves the calls at the end unanswered.
 */
const lands = (calls: WriteCall[]): Sent => ({ answers: calls.map(({ op }) => ({ ok: true, id: `entry-${op}` })) })

test('what waits goes up in batches, in the order it was written', async () => {
  const dir = tempFolder('board')
  // Written backwards, so that the order has to come from the sorted file names and not from the
  // order of writing.
  for (let at = 130; at > 0; at--) spoolThreadCall(dir, call(at))
  const batches: WriteCall[][] = []
  const drained = await drainThreadSpool(dir, 'team', async calls => {
    batches.push(calls)
    return lands(calls)
  })
  expect(drained).toEqual({ sent: 130, left: 0, offline: false, refused: [], dropped: [] })
  // At 64 calls a request, 130 make 64 + 64 + 2; the next look finds nothing and ends the drain
  // without a send.
  expect(batches.map(batch => batch.length)).toEqual([64, 64, 2])
  expect(batches.flat().map(({ at }) => at)).toEqual(Array.from({ length: 130 }, (_, at) => at + 1))
})

test('of a post whose file was cut short its writer hears once, and has what is left of it', async () => {
  const dir = tempFolder('board')
  spoolThreadCall(dir, { ...call(1, 'a long "text" that nobody has read yet'), on: { project: 'p', path: 'a.txt' } })
  spoolThreadCall(dir, call(2))
  const [cut, empty] = readdirSync(join(dir, 'outbox')).map(name => join(dir, 'outbox', name))
  // The cut falls inside the text. `op`, `on` and `by` stand before it in the JSON, but the id and
  // the time are taken from the file name, which is why even an emptied file can be told of.
  truncateSync(cut!, readFileSync(cut!, 'utf8').indexOf(' that'))
  truncateSync(empty!, 0)
  const drained = await drainThreadSpool(dir, 'team', async calls => lands(calls))
  expect(drained).toMatchObject({ sent: 0, left: 0 })
  expect(postsNotSent(drained)).toEqual([
    expect.stringContaining(`its file on this computer was damaged): "a long 'text'"`),
    expect.stringContaining('damaged): ""'),
  ])
  // The cut post stays, marked as refused, with its own double quotes; the emptied one has no text
  // to give back, so its file is gone. Neither counts as waiting, and the second drain has nothing
  // to tell.
  expect(unsentPosts(dir, 'p')).toMatchObject([{ id: 'op-1', path: 'a.txt', text: 'a long "text"' }])
  expect(await drainThreadSpool(dir, 'team')).toMatchObject({ dropped: [] })
})

// A refusal of the whole request leaves all three waiting and `dropped` empty, while a refusal of
// one call takes just that one out of the queue. With one answer per request the drain sends 3,
// then 2, then 1 call, and so still gets all of them up.
test.each<[string, (calls: WriteCall[]) => Sent, Partial<Drained>]>([
  ['is out of reach', () => ({ unreachable: 'no answer' }), { sent: 0, left: 3, offline: true, refused: [] }],
  ['refuses them all', () => ({ error: 'sign in first' }), { sent: 0, left: 3, refused: ['sign in first'] }],
  [
    'refuses one',
    calls => ({ answers: calls.map(({ at }) => (at === 2 ? { message: 'too long' } : { ok: true, id: `e${at}` })) }),
    { sent: 2, left: 0, refused: ['too long'], dropped: [{ call: call(2), error: 'too long' }] },
  ],
  ['answers only some', calls => lands(calls.slice(0, 1)), { sent: 3, left: 0 }],
])('a board that %s', async (_, answer, expected) => {
  const dir = tempFolder('board')
  for (const at of [1, 2, 3]) spoolThreadCall(dir, call(at))
  expect(await drainThreadSpool(dir, 'team', async calls => answer(calls))).toMatchObject(expected)
})

test('posts wait for whoever wrote them, in their order also when the clock is set back', async () => {
  const dir = tempFolder('board')
  const landed: string[] = []
  const drain = () =>
    drainThreadSpool(dir, 'team', async calls => {
      landed.push(...calls.map(({ text }) => text))
      return lands(calls)
    })
  signInAs('ann')
  // An hour ahead, as if the clock were set back afterwards. The next call finds a last file in
  // the future and takes that time plus one millisecond, so 'second' sorts behind 'first' in spite
  // of its earlier `at`.
  spoolThreadCall(dir, call(Date.now() + 3_600_000, 'first'))
  spoolThreadCall(dir, call(Date.now(), 'second'))
  signInAs('bob')
  spoolThreadCall(dir, call(Date.now(), 'theirs'))
  // `left` counts what waits for the account signed in, so Ann's two posts don't show while Bob
  // drains.
  expect(await drain()).toMatchObject({ sent: 1, left: 0 })
  signInAs('ann')
  expect(await drain()).toMatchObject({ sent: 2, left: 0 })
  expect(landed).toEqual(['theirs', 'first', 'second'])
  signOut()
})

test('a refused post that waited stays until a drain has told of it, and holds up no other', async () => {
  const team = cloud.team('Refused', 'ann@example.com:admin')
  const dir = boardDirOf(team)
  spoolThreadCall(dir, { ...call(1, 'lost?'), on: { project: 'f'.repeat(32) } })
  // With 'lost?' 150 calls wait, more than two batches of 64. The team in `op` keeps these ids
  // apart from those of other tests on the same cloud.
  for (let at = 2; at <= 150; at++) spoolThreadCall(dir, { ...call(at), op: `${team}-${at}` })
  expect(await teamThreadWrite(team, {}, 'the last')).toMatchObject({ ok: true })
  const read = await teamThreadRead(team, {}, { limit: 500 })
  expect(read.ok && read.entries.map(({ text }) => text).slice(-3)).toEqual(['149', '150', 'the last'])
  // The write got everything else up but left the refused post unmarked, as spooledThreadCalls
  // passes over marked ones. The drain below is then the one that reports it.
  expect(spooledThreadCalls(dir, 9).map(({ call }) => call.text)).toEqual(['lost?'])
  const drained = await drainThreadSpool(dir, team)
  expect(drained).toMatchObject({ left: 0, dropped: [{ call: { text: 'lost?' } }] })
  expect(postsNotSent(drained)).toEqual([expect.stringMatching(/^a post that waited was refused \(.+\): "lost\?"$/)])
})

// In the first case the batch fails, so the calls go singly: 1 lands, 2 is told to wait, 3 lands.
// The next round sends 2 alone, which fails again and ends the drain as offline with one left. In
// the second case 1 and 2 fail in a row, so the whole batch counts as unreachable and 3 is not
// tried alone.
test.each<[string, (at: number) => boolean, Partial<Drained>]>([
  ['one post alone has no other wait', at => at === 2, { sent: 2, left: 1, offline: true, dropped: [] }],
  ['all has all of them wait', () => true, { sent: 0, left: 3, offline: true, dropped: [] }],
])('a vault that fails on %s', async (_, isOdd, expected) => {
  const dir = tempFolder('board')
  for (const at of [1, 2, 3]) spoolThreadCall(dir, call(at))
  const send = pastFailing(async calls =>
    calls.some(({ at }) => isOdd(at)) ? { unreachable: 'the vault answered 500', fails: true } : lands(calls),
  )
  expect(await drainThreadSpool(dir, 'team', send)).toMatchObject(expected)
})

test('a post that is too long for the vault holds up no other', async () => {
  const team = cloud.team('Long', 'ann@example.com:admin')
  const dir = boardDirOf(team)
  // Together the three are too large, which counts as a failure of the batch, so they go one by
  // one. Too large on its own is a refusal of that post, and 'a' and 'c' land.
  for (const [at, text] of ['a', 'b'.repeat(17_000_000), 'c'].entries())
    spoolThreadCall(dir, { ...call(at, text), op: `${team}-${at}` })
  expect(await drainThreadSpool(dir, team)).toMatchObject({ sent: 2, left: 0, refused: ['the request is too large'] })
})

test('a post whose answer was cut off is there once', async () => {
  const team = cloud.team('Cut', 'ann@example.com:admin')
  await cloud.rule({ method: 'POST', path: '/board', cutAfter: 20, times: 1 })
  // The board has taken 'one', but without a whole answer the writer can only keep it as queued.
  // The next write finds it still waiting, and it goes up again under the same `op`, by which the
  // board knows it.
  expect(await teamThreadWrite(team, {}, 'one')).toMatchObject({ ok: true, queued: true })
  expect(await teamThreadWrite(team, {}, 'two')).toMatchObject({ ok: true })
  const read = await teamThreadRead(team, {})
  expect(read.ok && read.entries.map(({ text }) => text)).toEqual(['one', 'two'])
})

/**
 * Each line is printed after its write has returned, so a writer that is killed may have a post on
 * the board or in the outbox that it never reported.
 */
const WRITER = `
  import { setTimeout as pause } from 'node:timers/promises'
  import { teamThreadWrite } from './src/vault/team/thread-write.ts'
  const [, , team, name] = process.argv
  for (let number = 1; number <= 25; number++) {
    const { ok, queued, error } = await teamThreadWrite(team, {}, name + ' ' + number)
    process.stdout.write(ok ? name + ' ' + number + (queued ? ' queued' : ' posted') + '\\n' : 'refused: ' + error + '\\n')
    await pause(Math.random() * 80)
  }
`

test('eight processes post while the cloud comes and goes and some are killed: each post lands once, in order', async () => {
  const team = cloud.team('Busy', 'ann@example.com:admin')
  const program = compileModule(WRITER)
  let said = ''
  const writers = Array.from({ length: 8 }, (_, index) => {
    const writer = startModule(program, [team, `writer${index}`], ann.env)
    writer.stdout!.on('data', chunk => (said += chunk))
    // Listened for from the start, as a writer may end long before it is awaited. 'close' comes
    // once its output has ended too, so `said` is complete by then.
    return { writer, ended: once(writer, 'close') }
  })
  for (const killed of [1, 4, 6]) {
    await pause(500)
    await cloud.kill()
    await pause(300)
    // Killed while the cloud is down, when a post of its own may lie unsent in the outbox.
    writers[killed]!.writer.kill('SIGKILL')
    await cloud.start()
  }
  await Promise.all(writers.map(({ ended }) => ended))

  // Brings up whatever the writers left behind, those killed included.
  const drained = await drainThreadSpool(boardDirOf(team), team)
  expect(drained).toMatchObject({ left: 0, offline: false, refused: [] })
  expect(pendingThreadCalls(boardDirOf(team))).toBe(0)
  const read = await teamThreadRead(team, {}, { limit: 500 })
  const landed = (read.ok ? (read.entries as ThreadEntry[]) : []).map(({ text }) => text)
  const answered = said.trim().split('\n')
  expect(answered.filter(line => line.startsWith('refused'))).toEqual([])
  // Without a queued post the outages would have hit no writer, and the test would show nothing
  // about them.
  expect(answered.some(line => line.endsWith('queued'))).toBe(true)
  expect(new Set(landed).size).toBe(landed.length)
  // Takes off the last word, so 'writer1 7 queued' becomes 'writer1 7'. More may have landed than
  // was reported, so this asks for inclusion and not for equality.
  expect(landed).toEqual(expect.arrayContaining(answered.map(line => line.replace(/ \w+$/, ''))))
  for (let index = 0; index < 8; index++) {
    // Order is kept within one writer; how the eight mix is left open. Numbers are compared, as
    // '10' would sort before '9' as text.
    const own = landed.filter(text => text.startsWith(`writer${index} `)).map(text => Number(text.split(' ')[1]))
    expect(own).toEqual([...own].sort((a, b) => a - b))
  }
})
