import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { signInAs } from '../../../test/support/sign-in-as.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { loginFingerprint, noteAccount, setUploadToken, resetForTests as signOut } from '../cloud/credential.ts'
import { setTags } from './put-tags.ts'
import { applyTagRing } from './refresh-tags.ts'
import { takeRefusedCalls } from './refused-tags.ts'
import { changeCopy, emptyCopy, readCopy } from './tag-copy.ts'
import { batchedTagCall, drainTagSpool, pendingTagCalls, SPOOL } from './tag-outbox.ts'
import type { BatchFailure, TagAnswer, TagCall, TagIO } from './tag-records.ts'

become(newPerson('Ann'))

const LANDED: TagAnswer = { ok: true, changed: 1, items: [], missing: [] }
const AWAY: BatchFailure = { error: 'no connection', unreachable: true }

/** A vault that answers as it is told, and what it was sent. */
function scripted(answer: () => TagAnswer | BatchFailure = () => LANDED) {
  const root = tempFolder('copy')
  mkdirSync(join(root, '.quarn'))
  const batches: TagCall[][] = []
  const io: TagIO = {
    root,
    fetchCopy: async () => ({ status: 304 }),
    async postTagCalls(calls) {
      batches.push(calls)
      const given = answer()
      return 'ok' in given ? calls.map(() => given) : given
    },
    fileIds: async () => new Map(),
    revision: async () => null,
  }
  return { io, root, batches }
}

function call(op: string, paths: string[] = ['a.txt']): TagCall {
  return { op, paths, add: [op], remove: [] }
}

/** Lays calls into the spool as other processes would have. */
function spooled(root: string, calls: TagCall[]): void {
  const spool = join(root, '.quarn', SPOOL)
  mkdirSync(spool, { recursive: true })
  for (const [index, one] of calls.entries()) {
    const file = join(spool, `${one.op}.call.json`)
    writeFileSync(file, JSON.stringify(one))
    utimesSync(file, 1000 + index, 1000 + index)
  }
}

test('a call that came with a folder names no place for its answer', async () => {
  const { io, root } = scripted()
  spooled(root, [call('sent')])
  writeFileSync(join(root, '.quarn', SPOOL, 'sent.call.json'), JSON.stringify(call('../../mine')))
  writeFileSync(join(root, 'mine.answer.json'), 'mine')
  await drainTagSpool(io)
  expect(readFileSync(join(root, 'mine.answer.json'), 'utf8')).toBe('mine')
})

test('where a link leads from a folder that somebody sent, nothing is swept', async () => {
  const { io, root } = scripted()
  const own = tempFolder()
  writeFileSync(join(own, 'draft.tmp'), 'mine')
  utimesSync(join(own, 'draft.tmp'), 1000, 1000)
  mkdirSync(join(root, '.quarn'), { recursive: true })
  symlinkSync(own, join(root, '.quarn', SPOOL))
  await expect(batchedTagCall(io, call('one'), 0)).rejects.toThrow('a link to somewhere outside')
  expect(existsSync(join(own, 'draft.tmp'))).toBe(true)
})

test('of calls made at once each is sent once', async () => {
  const { io, batches } = scripted()
  const slow: TagIO = {
    ...io,
    async postTagCalls(calls) {
      await wait(50)
      return io.postTagCalls(calls)
    },
  }
  const made = ['one', 'two', 'three'].map(op => batchedTagCall(slow, call(op), 0))
  expect(await Promise.all(made)).toMatchObject([{ ok: true }, { ok: true }, { ok: true }])
  expect(batches.flat().map(({ op }) => op)).toEqual(['one', 'two', 'three'])
})

test.each([
  ['at most 64 calls', Array.from({ length: 80 }, () => 1), [64, 16]],
  ['at most 20,000 paths', [10_000, 15_000, 5000], [1, 2]],
  ['one call with more paths alone', [1, 30_000, 1], [1, 1, 1]],
])('a batch holds %s', async (_, sizes, expected) => {
  const { io, root, batches } = scripted()
  const calls = sizes.map((size, index) => call(`${9999 - index}`, Array.from({ length: size }, String)))
  spooled(root, calls)
  expect(await drainTagSpool(io, { gapMs: 0 })).toEqual({ sent: sizes.length, left: 0, offline: false, refused: [] })
  expect(batches.map(batch => batch.length)).toEqual(expected)
  expect(batches.flat().map(({ op }) => op)).toEqual(calls.map(({ op }) => op))
})

test('a call that waits is kept while nobody is signed in, and lands before those made after it', async () => {
  let answer: TagAnswer | BatchFailure = AWAY
  const { io, root, batches } = scripted(() => answer)
  expect(await batchedTagCall(io, call('first'), 0)).toMatchObject({ ok: true, queued: true })
  answer = { error: 'sign in first' }
  expect(await batchedTagCall(io, call('second'), 0)).toEqual({ ok: false, error: 'sign in first' })
  expect(pendingTagCalls(root)).toBe(1)
  answer = LANDED
  expect(await batchedTagCall(io, call('third'), 0)).toEqual(LANDED)
  expect(batches.at(-1)!.map(({ op }) => op)).toEqual(['first', 'third'])
  expect(readdirSync(join(root, '.quarn', SPOOL))).toEqual(['last-sent'])
})

test('calls wait for whoever made them, in their order also when the clock is set back', async () => {
  let answer: TagAnswer | BatchFailure = AWAY
  const { io, root, batches } = scripted(() => answer)
  signInAs('ann')
  await batchedTagCall(io, call('first'), 0)
  const ahead = Date.now() / 1000 + 3600
  utimesSync(join(root, '.quarn', SPOOL, 'first.call.json'), ahead, ahead)
  await batchedTagCall(io, call('a second'), 0)
  signInAs('bob')
  answer = LANDED
  expect(await batchedTagCall(io, call('theirs'), 0)).toEqual(LANDED)
  expect(pendingTagCalls(root)).toBe(0)
  signInAs('ann')
  expect(await drainTagSpool(io, { gapMs: 0 })).toMatchObject({ sent: 2, left: 0 })
  const landed = batches.slice(-2).map(batch => batch.map(({ op }) => op))
  expect(landed).toEqual([['theirs'], ['first', 'a second']])
  signOut()
})

test('what was queued with a credential of one terminal lands as the account that this turned out to be', async () => {
  let answer: TagAnswer | BatchFailure = AWAY
  const { io } = scripted(() => answer)
  setUploadToken('of one terminal')
  expect(await batchedTagCall(io, call('first'), 0)).toMatchObject({ queued: true })
  noteAccount(loginFingerprint(), 'ann')
  answer = LANDED
  signInAs('bob')
  expect(await drainTagSpool(io, { gapMs: 0 })).toMatchObject({ sent: 0 })
  signInAs('ann')
  expect(await drainTagSpool(io, { gapMs: 0 })).toMatchObject({ sent: 1, left: 0 })
  signOut()
})

test('a call goes out also when the cloud tells only then whose credential it is', async () => {
  const { io } = scripted()
  setUploadToken('of another terminal')
  const handoff = async () => {
    noteAccount(loginFingerprint(), 'ann')
    return false
  }
  expect(await batchedTagCall({ ...io, handoff }, call('one'), 0)).toEqual(LANDED)
  signOut()
}, 10_000)

test('a call behind a full batch waits for the vault no longer than those in it', async () => {
  const { io, root } = scripted(() => AWAY)
  const ahead = Array.from({ length: 64 }, (_, index) => call(`${index}`))
  spooled(root, ahead)
  expect(await batchedTagCall(io, call('last'), 0)).toMatchObject({ ok: true, queued: true })
}, 10_000)

test('the refusal of a call whose caller has gone is told once to the next who asks', async () => {
  let answer: TagAnswer | BatchFailure = AWAY
  const { io, root } = scripted(() => answer)
  await batchedTagCall(io, call('late'), 0)
  answer = { ok: false, error: 'no such branch' }
  expect(await drainTagSpool(io, { gapMs: 0 })).toMatchObject({ sent: 0, left: 0, refused: ['no such branch'] })
  // An agent is not told what was a person's.
  process.env.AI_AGENT = 'helper'
  expect(takeRefusedCalls(root)).toEqual([])
  delete process.env.AI_AGENT
  expect(takeRefusedCalls(root)).toMatchObject([{ paths: ['a.txt'], add: ['late'], error: 'no such branch' }])
  expect(takeRefusedCalls(root)).toEqual([])
})

test('a call on which the vault itself fails waits for a day, and then no longer holds up the others', async () => {
  const { io } = scripted(() => ({ error: 'the vault answered 500', unreachable: true, defect: true }))
  vi.useFakeTimers({ toFake: ['Date'] })
  expect(await batchedTagCall(io, call('odd'), 0)).toMatchObject({ queued: true })
  vi.setSystemTime(Date.now() + 3_600_000)
  expect(await drainTagSpool(io, { gapMs: 0 })).toMatchObject({ left: 1, offline: true })
  vi.setSystemTime(Date.now() + 86_400_000)
  expect(await drainTagSpool(io, { gapMs: 0 })).toMatchObject({ left: 0, refused: ['the vault answered 500'] })
  vi.useRealTimers()
})

test('what a write was answered is in the kept tags, also when many are written at once or one has waited', async () => {
  const { io, root } = scripted(() => AWAY)
  expect(await setTags(io, ['waited.txt'], ['waited'], [])).toMatchObject({ queued: true })
  io.postTagCalls = async calls =>
    calls.map(({ paths, add }, index) => {
      const items = paths.map(path => ({ kind: 'file' as const, id: `id-${path}`, path, tags: add }))
      return { ok: true, changed: 1, items, missing: [], version: index + 1 }
    })
  await drainTagSpool(io, { gapMs: 0 })
  expect(readCopy(root)?.files).toMatchObject([{ path: 'waited.txt', tags: ['waited'] }])
  changeCopy(root, () => emptyCopy())
  const words = Array.from({ length: 20 }, (_, index) => `w${index}`)
  await Promise.all(words.map(word => setTags(io, [`${word}.txt`], [word], [])))
  const copy = readCopy(root)!
  expect(copy.files.map(({ tags }) => tags[0]).sort()).toEqual([...words].sort())
  expect(copy.here.local['id-w3.txt']).toBe('w3.txt')
  expect(copy.written).toBeGreaterThan(0)
  expect(existsSync(join(root, '.quarn', SPOOL, 'leader.lock'))).toBe(false)
})

test('the answer to a write takes back nothing that others changed since', async () => {
  const { io, root } = scripted()
  changeCopy(root, () => emptyCopy())
  const tagged = (...tags: string[]) => ({ kind: 'file' as const, id: 'f', path: 'a.txt', tags })
  io.postTagCalls = async () => {
    // The vault tells everybody at once; whoever wrote reads the answer a moment later.
    await applyTagRing(io, { prev: 0, seq: 2, changes: [['file/f', tagged('mine', 'theirs')]] })
    return [{ ok: true, changed: 1, items: [tagged('mine')], missing: [], version: 1 }]
  }
  await setTags(io, ['a.txt'], ['mine'], [])
  expect(readCopy(root)!.files).toMatchObject([{ tags: ['mine', 'theirs'] }])
})

test('of a call whose file was cut short its writer hears what is left of it', async () => {
  const { io, root } = scripted(() => AWAY)
  await batchedTagCall(io, { ...call('cut'), saves: ['s'.repeat(64)] }, 0)
  truncateSync(join(root, '.quarn', SPOOL, 'cut.call.json'), 70)
  expect(pendingTagCalls(root)).toBe(0)
  expect(takeRefusedCalls(root)).toMatchObject([{ paths: ['a.txt'], error: expect.stringContaining('damaged') }])
})

test('every refusal is told', async () => {
  let answer: TagAnswer | BatchFailure = AWAY
  const { io, root } = scripted(() => answer)
  for (const op of ['one', 'two']) await batchedTagCall(io, call(op), 0)
  answer = { ok: false, error: 'no' }
  await drainTagSpool(io, { gapMs: 0 })
  expect(takeRefusedCalls(root).map(({ add }) => add)).toEqual([['one'], ['two']])
})
