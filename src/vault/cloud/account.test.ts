import { beforeEach, expect, test } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { become } from '../../../test/support/person.ts'
import { accountApi } from './account-api.ts'
import { resetForTests as resetAccounts, resolveAccounts } from './account-names.ts'
import { accountSummary } from './account-summary.ts'
import { fetchShares } from './cloud-projects.ts'
import { setVaultAccess } from './share-links.ts'

const ID = 'b'.repeat(32)
const cloud = await startCloud()
const ann = member(cloud, 'Ann')

beforeEach(async () => {
  become(ann)
  resetAccounts()
  await cloud.clear()
})

const asked = async (path: string) => (await cloud.requests()).filter(request => request.path === path)

test('the summary maps what the hub counts, and fills in what it leaves out', async () => {
  const usage = {
    subscribed: true,
    bytes_logical: 5,
    plan: { block_bytes: 7, deal_name: '  ' },
    billed: [{ month: '2026-01', amount_cents: null, storage_blocks: 3, status: 'open' }],
    links: { bytes_in: 2 },
    projects: [{ id: ID, bytes_stored: 9 }],
  }
  await cloud.rule({ path: '/usage/mine', status: 200, json: { ok: true, ...usage } })
  expect(await accountSummary(-1, ID, 'x'.repeat(129), true)).toMatchObject({
    signedIn: true,
    tier: 'paid',
    usedBytes: 5,
    limitRepositories: null,
    pricing: { basePriceCents: 599, blockBytes: 7, dealName: null },
    billed: [{ blocks: null, storageBlocks: null, status: 'open' }],
    linksBytes: 2,
    projects: [{ storedBytes: 9, aiSaves: null, deleted: false }],
  })
  expect((await asked('/usage/mine'))[0]?.query).toEqual({ repository: ID })
})

test.each([
  [{ status: 409 }, 'name the team (--team)'],
  [{ status: 409, json: { error: 'which team' } }, 'which team (--team)'],
  [{ status: 500 }, 'usage endpoint answered 500'],
])('a hub that answers %o', async (rule, error) => {
  await cloud.rule({ path: '/usage/mine', json: {}, ...rule })
  expect(await accountSummary()).toEqual({ ok: false, signedIn: true, error })
})

test('accounts are asked for once, also those that nobody knows', async () => {
  const answer = { ok: true, accounts: { a1: { name: 'Ann', image: null, verified: true } }, gone: ['g1'] }
  await cloud.rule({ path: '/api/accounts/resolve', status: 200, json: answer })
  const people = { a1: answer.accounts.a1, g1: { name: 'a deleted account', image: null, verified: false, gone: true } }
  expect(await resolveAccounts(['a1', ' a1 ', 'g1', 'u1', 'no id!'])).toEqual(people)
  expect(await resolveAccounts(['u1', 'g1', 'a1'])).toEqual(people)
  expect((await asked('/api/accounts/resolve')).map(({ body }) => body)).toEqual([{ ids: ['a1', 'g1', 'u1'] }])
})

test('the same write is not sent twice at once, and nothing leaves for another path', async () => {
  await cloud.rule({ path: '/api/keys', delayMs: 200, status: 200, json: { ok: true, key: 'k' } })
  const write = () => accountApi('/api/keys', { method: 'post', body: { name: 'n' } })
  const [first, second] = await Promise.all([write(), write()])
  expect(first).toEqual({ ok: true, status: 200, key: 'k' })
  expect(second).toMatchObject({ error: 'already_running', status: 409 })
  expect(await write()).toMatchObject({ ok: true })
  expect((await asked('/api/keys')).map(({ headers }) => headers.origin)).toEqual([cloud.origin, cloud.origin])
  expect(await accountApi('/elsewhere', { raw: true })).toEqual({
    ok: false,
    error: 'bad_path',
    message: 'not an api path: /elsewhere',
    text: '{"ok":false,"error":"not an api path: /elsewhere","code":"bad_path"}',
  })
})

test('answers of other kinds come through as what they are', async () => {
  await cloud.rule({ path: '/api/page', html: '<p>not here</p>', status: 404 })
  await cloud.rule({
    path: '/api/csv',
    html: 'a,b',
    status: 200,
    headers: { 'content-type': 'text/csv; charset=utf-8' },
  })
  expect(await accountApi('/api/page')).toMatchObject({ ok: false, error: 'not_json', status: 404 })
  expect(await accountApi('/api/csv')).toEqual({ ok: true, status: 200, text: 'a,b' })
  process.env.VELLORAN_TOKEN = ''
  expect(await accountApi('/api/csv')).toMatchObject({ error: 'signed_out', status: 401 })
  expect(await accountSummary()).toEqual({ ok: true, signedIn: false })
})

test('a refused change of access says why', async () => {
  const json = { ok: false, error: 'only its owner', code: 'not_owner' }
  await cloud.rule({ path: '/api/vault/access', status: 403, json })
  expect(await setVaultAccess(ID, { publicLink: true })).toEqual(json)
  expect(await setVaultAccess('no id', {})).toEqual({ ok: false, error: 'bad repository id' })
})

test('a project that somebody shares cannot steer the terminal by its name', async () => {
  const received = [{ repositoryId: ID, name: 'notes', displayName: 'No\u001b[2Jtes\u202e' }]
  await cloud.rule({ path: '/api/me/shares', status: 200, json: { ok: true, received } })
  expect((await fetchShares('credential')).received).toEqual([
    { repositoryId: ID, name: 'notes', displayName: 'Notes' },
  ])
})

test('a list of projects is read without its odd entries, and a page in its place is none', async () => {
  const notes = { repositoryId: ID, name: 'notes' }
  const json = { projects: [null, 5, { ...notes, displayName: 7 }, notes], received: { a: 1 } }
  await cloud.rule({ path: '/api/me/shares', times: 1, status: 200, json })
  expect(await fetchShares('credential')).toEqual({ projects: [notes], received: [] })
  await cloud.rule({ path: '/api/me/shares', status: 200, html: '<p>sign in to the hotel</p>' })
  await expect(fetchShares('credential')).rejects.toThrow('a web page came')
})

test('a key that was copied with a line break is sent whole, and one with other characters is not told', async () => {
  const key = process.env.VELLORAN_TOKEN ?? ''
  process.env.VELLORAN_TOKEN = `${key.slice(0, 9)}\n${key.slice(9)}`
  expect(await accountApi('/api/teams')).toMatchObject({ ok: true })
  process.env.VELLORAN_TOKEN = 'secret\u20ac'
  expect(await accountApi('/api/teams')).toMatchObject({ status: 401, code: 'signed_out' })
})
