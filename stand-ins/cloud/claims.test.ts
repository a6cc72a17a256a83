import { afterEach, expect, test } from 'vitest'
import { startCloud } from '../../test/support/cloud.ts'
import { cloudClient, type Json } from '../../test/support/cloud-client.ts'

const cloud = await startCloud()
const { ask, token, publish, listen } = cloudClient(cloud)
const ann = cloud.account('Ann')
const ben = cloud.account('Ben')
const team = cloud.team('Pair', `${ann.email}:owner`, `${ben.email}:editor`)
const { id } = await publish(ann, { 'a.txt': 'one' }, { team, publicLink: true })
const hers = await token(ann, { repository: id })
const his = await token(ben, { repository: id })
const claims = `/v1/repositories/${id}/claims`
const otter = { by: 'agent', agent: { client: 'coder', session: 's1', name: 'amber-otter-3f2' } }
let ops = 0

afterEach(() => cloud.clear())

const claim = (jwt: string, fields: Json) => ask(jwt, 'POST', claims, { op: `op ${++ops}`, by: 'person', ...fields })

test('of two who want one ticket one has it and the other hears who, also after a kill', async () => {
  const bell = await listen(his, id)
  const both = await Promise.all([claim(hers, { ticket: 'T-1', ...otter }), claim(his, { ticket: 't-1' })])
  const [won, lost] = both.sort((a, b) => a.status - b.status)
  expect([won!.status, lost!.status]).toEqual([200, 409])
  expect(lost!.json.taken).toMatchObject({ ...(won!.json.claim as Json), mine: false })
  await bell.until('claims')
  await cloud.kill()
  await cloud.start()
  expect((await ask(his, 'GET', `${claims}?by=person`)).json.claims).toHaveLength(1)
})

test('a claim is renewed without being shortened, lapses, and is released by its holder or the owner', async () => {
  const long = (await claim(hers, { ticket: 'plan', for: 7_200_000, ...otter })).json.claim as Json
  const again = (await claim(hers, { ticket: 'PLAN', ...otter })).json
  expect(again).toMatchObject({ renewed: true, claim: { ticket: 'plan', lapses: long.lapses, mine: true, of: 'Ann' } })
  expect((await claim(his, { ticket: 'plan', release: true })).status).toBe(409)
  expect((await claim(hers, { ticket: 'plan', release: true })).status).toBe(409)
  expect((await claim(hers, { ticket: 'plan', release: true, ...otter })).json).toMatchObject({ released: true })
  await claim(his, { ticket: 'plan' })
  expect((await claim(hers, { ticket: 'plan', release: true, ...otter })).status).toBe(409)
  expect((await claim(hers, { ticket: 'plan', release: true })).json).toMatchObject({ released: true })
  await claim(hers, { ticket: 'short', for: 60_000 })
  await cloud.switches({ clockOffsetMs: 61_000 })
  expect((await claim(his, { ticket: 'short' })).status).toBe(200)
})

test('who is at work is said on the sockets, numbered, and gone with the socket that said it', async () => {
  const eve = await token(cloud.account('Eve'), { repository: id })
  const [first, second, stranger] = [await listen(hers, id), await listen(his, id), await listen(eve, id)]
  // The first 16 digits of SHA-256 of "coder:s1".
  const session = { session: 'e18a221857ffd441', name: 'amber-otter-3f2', client: 'coder', status: 'running', at: 1 }
  first.send({ v: 1, kind: 'presence', machine: '00112233445566aa', name: 'Ann', sessions: [session] })
  await second.until('presence', frame => frame.changed !== undefined)
  const post = { op: 'a post', on: { project: id }, text: 'hello', ...otter }
  const posted = await ask(await token(ann, { team }), 'POST', `/v1/teams/${team}/board`, { calls: [post] })
  const { number } = (posted.json.answers as Json[])[0]!
  const machines = [{ machine: '00112233445566aa', name: 'Ann', sessions: [{ ...session, number }] }]
  await second.until('presence', frame => JSON.stringify(frame.changed) === JSON.stringify(machines))
  expect(await (await listen(his, id)).until('presence')).toMatchObject({ machines })
  second.send({ v: 1, kind: 'presence', machine: '00112233445566aa', name: 'Ann', sessions: [] })
  await second.until('presence-refused')
  expect(second.heard.filter(({ gone }) => gone)).toEqual([])
  first.close()
  expect(await second.until('presence', frame => frame.gone !== undefined)).toMatchObject({
    gone: ['00112233445566aa'],
  })
  expect(stranger.heard.filter(({ kind }) => kind === 'presence')).toEqual([])
  const { seen } = (await ask(his, 'GET', `/v1/repositories/${id}/seen?name=amber-otter`)).json
  expect(seen).toMatchObject([{ name: 'amber-otter-3f2', client: 'coder', what: 'post' }])
})

test('tag calls over the socket count once with those sent to the route', async () => {
  const bell = await listen(hers, id)
  const calls = [{ op: 'by socket', paths: ['a.txt'], add: ['draft'], remove: [] }]
  bell.send({ v: 1, kind: 'tags', id: 'ask 1', token: hers, calls })
  const answer = await bell.until('tags-answer')
  expect(answer).toMatchObject({ id: 'ask 1', status: 200, body: { answers: [{ ok: true, changed: 1 }] } })
  const { json } = await ask(hers, 'POST', `/v1/repositories/${id}/tags`, { calls })
  expect(json).toEqual(answer.body)
  bell.send({ v: 1, kind: 'tags', id: 'ask 2', token: 'nobody', calls })
  expect(await bell.until('tags-answer', frame => frame.id === 'ask 2')).toMatchObject({ status: 401 })
})

test('whoever may only read claims nothing, and who has no more than the link sees nobody at work', async () => {
  const link = await token(cloud.account('Sue'), { repository: id })
  expect((await ask(link, 'GET', claims)).status).toBe(403)
  const ron = cloud.account('Ron')
  cloud.share(id, ron.email, 'read')
  const theirs = await token(ron, { repository: id })
  expect(await claim(theirs, { ticket: 'a.txt', for: 604_800_000 })).toMatchObject({ status: 403 })
  expect((await claim(await token(ben, { repository: id }), { ticket: 'a.txt' })).status).toBe(200)
})

test('whoever was taken off the project holds nothing there any more', async () => {
  const kim = cloud.account('Kim')
  cloud.share(id, kim.email, 'write')
  expect(await claim(await token(kim, { repository: id }), { ticket: 'hers', for: 604_800_000 })).toMatchObject({
    status: 200,
  })
  cloud.share(id, kim.email, 'read')
  const hers = await token(ann, { repository: id })
  expect((await ask(hers, 'GET', claims)).json.claims).not.toContainEqual(expect.objectContaining({ ticket: 'hers' }))
  expect((await claim(hers, { ticket: 'hers' })).status).toBe(200)
})
