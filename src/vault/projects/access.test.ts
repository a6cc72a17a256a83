import { beforeAll, beforeEach, expect, test } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { folderWith } from '../../../test/support/folder-with.ts'
import { type SharedCopy, sharedProject } from '../../../test/support/shared-project.ts'
import { vaultGet, vaultHoldsAddress, vaultSend } from '../cloud/vault-requests.ts'
import { forgetVaultJwt } from '../cloud/vault-tokens.ts'
import { addFolder } from '../folders/add-folder.ts'
import { hostedAccess } from '../publishing/visibility.ts'
import { myRung, projectPeople, projectProtect, RUNG_KEPT_MS } from './access.ts'
import { slugFor } from './cloud-address.ts'
import { changeProject, projectsNow } from './projects-file.ts'
import { repoIdOf } from './repo-id.ts'

const cloud = await startCloud()
let ann: SharedCopy
let id = ''

beforeAll(async () => {
  ;[ann] = await sharedProject(cloud, 'Asked', { 'a.txt': 'one\n' }, 'Ann')
  id = repoIdOf(ann.root)!
})
beforeEach(() => ann.does(() => cloud.clear()))

const seen = async (path: string) => (await cloud.requests()).filter(request => request.path.includes(path))

test('the vault is asked once more when it calls a token stale, with a fresh one', async () => {
  const stale = { path: '/branches', status: 401, json: { ok: false, code: 'token_stale' } }
  await cloud.rule({ ...stale, times: 1 })
  expect(await vaultGet(id, 'branches')).toMatchObject({ status: 200 })
  const [first, second] = (await seen('/branches')).map(({ headers }) => headers.authorization)
  expect(second).not.toBe(first)
  await cloud.rule(stale)
  expect(await vaultGet(id, 'branches')).toMatchObject({ status: 401 })
  expect(await seen('/branches')).toHaveLength(4)
  await cloud.clear()
  await cloud.rule({ path: '/branches', status: 401, json: { ok: false, code: 'other' } })
  expect(await vaultSend(id, 'DELETE', 'branches/x')).toMatchObject({ status: 401 })
  expect(await seen('/branches')).toHaveLength(1)
})

test('an address is asked of the vault, and only a clear yes counts', async () => {
  expect(await vaultHoldsAddress(id, slugFor(ann.root))).toBe(true)
  expect(await vaultHoldsAddress(id, 'another-address')).toBe(false)
  const shouted = { ok: true, repository: { id: id.toUpperCase() } }
  await cloud.rule({ path: '/v1/repositories', status: 200, json: shouted })
  expect(await vaultHoldsAddress(id, 'another-address')).toBe(true)
  process.env.VELLORAN_TOKEN = ''
  expect(await vaultHoldsAddress(id, slugFor(ann.root))).toBe(false)
  await expect(vaultGet(id, 'branches')).rejects.toThrow('sign in first')
})

test('a rung is kept, and stands in when the site does not answer', async () => {
  const live = await myRung(ann.root)
  expect(live).toMatchObject({ ok: true, rung: 'write', live: true, local: false })
  expect(await myRung(ann.root, { maxAgeMs: RUNG_KEPT_MS })).toMatchObject({ rung: 'write', recent: true, live: false })
  expect(await seen('/api/vault/role')).toHaveLength(1)
  await cloud.rule({ path: '/api/vault/role', delayMs: 1000 })
  const missed = await myRung(ann.root, { maxAgeMs: 0, timeoutMs: 50 })
  expect(missed).toMatchObject({ ok: true, rung: 'write', live: false })
  expect(missed).not.toHaveProperty('error')
  await cloud.clear()
  const odd = { ok: true, role: 'admin', manages: 1, may: { delete: 'yes', rename: true }, region: 'mars' }
  await cloud.rule({ path: '/api/vault/role', status: 200, json: odd })
  const { region } = projectsNow().projects[0]!
  expect(await myRung(ann.root)).toMatchObject({ rung: null, manages: false, may: { delete: false, rename: true } })
  expect(projectsNow().projects[0]!.region).toBe(region)
  changeProject(ann.root, record => void delete record.rung)
  await cloud.clear()
  await cloud.rule({ path: '/api/vault/role', html: '<p>no</p>', status: 404 })
  expect(await myRung(ann.root)).toMatchObject({ ok: false, error: 'this needs the website deployed' })
})

test('a project on this machine alone is all its owner’s, and nobody is asked', async () => {
  const folder = folderWith('Alone', { 'a.txt': 'one\n' })
  await addFolder(folder, { awaitImport: true })
  await cloud.clear()
  expect(await myRung(folder)).toMatchObject({ rung: 'write', manages: true, local: true, live: true, asOf: null })
  expect(await hostedAccess(folder)).toBeNull()
  expect((await cloud.requests()).map(({ path }) => path)).toEqual([`/r/${repoIdOf(folder)}`])
})

test('who can open a project, and who may push its main', async () => {
  expect(await hostedAccess(ann.root)).toEqual({ publicLink: true })
  expect(await projectPeople(ann.root)).toMatchObject({ ok: true, repositoryId: id, publicLink: true })
  const turning = { ok: true, people: [null, { name: 'Eve\u202e\u001b[2J' }] }
  await cloud.rule({ path: '/api/vault/people', times: 1, status: 200, json: turning })
  expect(await projectPeople(ann.root)).toMatchObject({ people: [{ name: 'Eve' }] })
  const token = async () => (await seen('/token/scoped')).length
  await vaultGet(id, 'branches')
  const before = await token()
  expect(await projectProtect(ann.root)).toMatchObject({ ok: true, protected: false })
  await vaultGet(id, 'branches')
  expect(await token()).toBe(before)
  expect(await projectProtect(ann.root, { people: [] })).toMatchObject({ ok: true, protected: true })
  expect(await projectProtect(ann.root, 'off')).toMatchObject({ ok: true, protected: false })
  await vaultGet(id, 'branches')
  expect(await token()).toBeGreaterThan(before)
  forgetVaultJwt(id)
  process.env.VELLORAN_TOKEN = ''
  expect(await projectPeople(ann.root)).toEqual({ ok: false, people: [], error: 'sign in to see who can open this' })
  expect(await projectProtect(ann.root)).toEqual({ ok: false, error: 'sign in first' })
})
