import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { loginFingerprint, resetForTests as resetCredential } from './credential.ts'
import { resetForTests as resetOrigins } from './origins.ts'
import { resetForTests as resetCache } from './token-cache.ts'
import { resetForTests as resetFloor } from './update-required.ts'
import {
  boardJwt,
  checkSignIn,
  clearVaultJwt,
  forgetVaultJwt,
  mintRefused,
  mintTakenDown,
  resetForTests as resetTokens,
  signInKnown,
  signInRefused,
  successorsFor,
  vaultJwt,
} from './vault-tokens.ts'

const ID = 'a'.repeat(32)
const person = newPerson('Ann')
const tokenFile = join(person.userData, 'vault-tokens.json')
const cloud = await startCloud()
const ann = cloud.account('Ann').env
const ben = cloud.account('Ben').env

beforeAll(() => {
  become(person)
  Object.assign(process.env, ann)
  resetOrigins()
})

afterEach(async () => {
  Object.assign(process.env, ann)
  clearVaultJwt()
  forgetProcess()
  vi.useRealTimers()
  await cloud.clear()
  await cloud.switches({ tokenLifeS: 3600 })
})

/** What another process of the same person knows: only the files. */
function forgetProcess(): void {
  for (const reset of [resetTokens, resetCache, resetCredential, resetFloor]) reset()
}

async function mints(): Promise<number> {
  return (await cloud.requests()).filter(({ path }) => path === '/token/scoped').length
}

test('whoever asks meanwhile shares one mint, and the next process finds the token in an owner-only file', async () => {
  const [first, second] = await Promise.all([vaultJwt(), vaultJwt()])
  expect(first).toBeTruthy()
  expect(second).toBe(first)
  forgetProcess()
  expect(await vaultJwt()).toBe(first)
  expect(await mints()).toBe(1)
  expect(statSync(tokenFile).mode & 0o777).toBe(0o600)
  expect(statSync(person.userData).mode & 0o777).toBe(0o700)
  expect(readFileSync(tokenFile, 'utf8')).not.toContain(ann.VELLORAN_TOKEN)
})

test('a token about to end is minted anew, a forgotten one too', async () => {
  await cloud.switches({ tokenLifeS: 119 })
  const first = await vaultJwt()
  await cloud.switches({ tokenLifeS: 3600 })
  const second = await vaultJwt()
  expect(second).not.toBe(first)
  forgetVaultJwt()
  forgetProcess()
  expect(await vaultJwt()).not.toBe(second)
})

test('a computer whose clock is two hours ahead uses a token as long as others do', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * 3_600_000 })
  expect(await vaultJwt()).toBe(await vaultJwt())
  expect(await mints()).toBe(1)
})

test("one account's token is never served to another", async () => {
  const anns = await vaultJwt()
  process.env.VELLORAN_TOKEN = ben.VELLORAN_TOKEN
  const bens = await vaultJwt()
  expect(bens).toBeTruthy()
  expect(bens).not.toBe(anns)
  expect(JSON.parse(readFileSync(tokenFile, 'utf8')).fp).toBe(loginFingerprint())
  expect(readFileSync(tokenFile, 'utf8')).not.toContain(anns)
})

test('a mint that ends after a change of sign-in is kept for nobody', async () => {
  await cloud.rule({ path: '/token/scoped', times: 1, delayMs: 60_000 })
  const asked = vaultJwt()
  await vi.waitFor(async () => expect(await mints()).toBe(1), 120_000)
  process.env.VELLORAN_TOKEN = ben.VELLORAN_TOKEN
  await cloud.goOn()
  const token = await asked
  const requests = (await cloud.requests()).filter(({ path }) => path === '/token/scoped')
  expect(requests.map(({ headers }) => headers.authorization)).toEqual([
    `Bearer ${ann.VELLORAN_TOKEN}`,
    `Bearer ${ben.VELLORAN_TOKEN}`,
  ])
  expect(await vaultJwt()).toBe(token)
  expect(await mints()).toBe(2)
})

test('a run that outlives its token gets no successor made for somebody else', async () => {
  const first = await vaultJwt()
  const successor = successorsFor()
  expect(await successor()).not.toBe(first)
  process.env.VELLORAN_TOKEN = ben.VELLORAN_TOKEN
  expect(await successor()).toBeNull()
})

test('a refusal that comes after a change of sign-in does not count against the new one', async () => {
  await cloud.rule({ path: '/token/scoped', times: 1, delayMs: 60_000, status: 401 })
  const asked = checkSignIn()
  await vi.waitFor(async () => expect(await mints()).toBe(1), 120_000)
  process.env.VELLORAN_TOKEN = ben.VELLORAN_TOKEN
  await cloud.goOn()
  await asked
  expect(signInRefused()).toBe(false)
  expect(await vaultJwt()).toBeTruthy()
})

test('a refused scope is not asked for again for 5 minutes, and a take-down keeps its words', async () => {
  expect(await vaultJwt(ID)).toBeNull()
  expect(await vaultJwt(ID)).toBeNull()
  expect([await mints(), mintRefused(ID), mintTakenDown(ID)]).toEqual([1, true, null])
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 5 * 60_000 + 1000 })
  await cloud.rule({ path: '/token/scoped', times: 1, status: 403, json: { code: 'taken_down' } })
  expect(await vaultJwt(ID)).toBeNull()
  expect([await mints(), mintRefused(ID), mintTakenDown(ID)]).toEqual([2, false, 'this project was taken down'])
})

test('a refused sign-in is known, and the next credential is not taken for it', async () => {
  process.env.VELLORAN_TOKEN = 'nobody'
  expect(await checkSignIn()).toBe(false)
  expect(signInRefused()).toBe(true)
  process.env.VELLORAN_TOKEN = ann.VELLORAN_TOKEN
  expect([signInRefused(), await checkSignIn()]).toEqual([false, true])
  process.env.VELLORAN_TOKEN = ''
  expect([await checkSignIn(), await vaultJwt()]).toEqual([null, null])
})

test('a sign-in that has ended since it was known is not taken for one that was kept off a project', async () => {
  expect([await checkSignIn(), signInKnown()]).toEqual([true, true])
  await cloud.rule({ path: '/token/scoped', times: 1, status: 401 })
  expect([await checkSignIn(), signInKnown()]).toEqual([false, false])
})

test.each([{ status: 429 }, { drop: true }])(
  'a sign-in that was refused once is not taken for refused when the hub later answers with %j',
  async trouble => {
    await cloud.rule({ path: '/token/scoped', times: 1, status: 401 })
    expect(await checkSignIn()).toBe(false)
    await cloud.rule({ path: '/token/scoped', times: 1, ...trouble })
    expect([await checkSignIn(), signInRefused()]).toEqual([null, false])
  },
)

test('a team id of another form is never sent', async () => {
  expect(await boardJwt('a.b')).toBeNull()
  expect(await mints()).toBe(0)
})
