import { mkdirSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { scriptedKelm } from '../../../test/support/scripted-kelm.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { resetForTests as forgetOrigins } from '../cloud/origins.ts'
import { resetForTests as forgetFloor } from '../cloud/update-required.ts'
import { clearVaultJwt } from '../cloud/vault-tokens.ts'
import { resetForTests as measureAgain } from './free-space.ts'
import { resetForTests as forgetAnswers, joinFromAbove, type RefusedClone } from './from-above.ts'
import { kelm } from './kelm.ts'
import { whyStopped } from './output/why-stopped.ts'

const cloud = await startCloud()

beforeEach(() => {
  become(newPerson('Ann'))
  Object.assign(process.env, cloud.env, cloud.account('ann').env, { VELLORAN_KELM_PIPE: '0' })
  forgetOrigins()
  forgetFloor()
  clearVaultJwt()
})

afterEach(async () => {
  forgetAnswers()
  measureAgain()
  for (const name of ['VELLORAN_FREE_BYTES', 'VELLORAN_MIN_FREE_BYTES']) delete process.env[name]
  await cloud.clear()
})

/** A copy that no vault knows: its runs carry the token of the whole account. */
function newCopy(): string {
  const root = tempFolder('copy')
  mkdirSync(join(root, '.quarn'))
  return root
}

/** An engine that notes the token of each run and refuses the first ones. */
function refusing(times: number, words: string): { runs: string; folder: string } {
  const runs = join(tempFolder('runs'), 'tokens')
  writeFileSync(runs, '')
  const folder = scriptedKelm(`
    const fs = require('fs')
    fs.appendFileSync(${JSON.stringify(runs)}, env.VELLORAN_VAULT_JWT + '\\n')
    const run = fs.readFileSync(${JSON.stringify(runs)}, 'utf8').split('\\n').length - 1
    if (argv.includes('clone')) fs.mkdirSync(argv.at(-1), { recursive: true })
    if (run <= ${times}) { err('[Error] ' + ${JSON.stringify(words)}); return 1 }
    out('run ' + run)`)
  return { runs, folder }
}

test('a run whose token went stale is made once more with a fresh one', async () => {
  process.env.VELLORAN_KELM_DIR = refusing(
    1,
    'token_stale: changed since this token was minted, "retry_after": 0.1',
  ).folder
  const start = Date.now()
  expect(await kelm(newCopy(), ['push'])).toEqual({ ok: true, out: 'run 2\n' })
  expect(Date.now() - start).toBeGreaterThan(340)
  process.env.VELLORAN_KELM_DIR = refusing(2, 'Not authenticated').folder
  expect((await kelm(newCopy(), ['push'])).ok).toBe(false)
})

test('a refused clone is cleared before it is made again', async () => {
  const parent = tempFolder('parent')
  const cleared: RefusedClone[] = []
  joinFromAbove({
    clearRefusedClone: async refused => {
      cleared.push(refused)
      await rm(refused.destination, { recursive: true, maxRetries: 10 })
    },
  })
  process.env.VELLORAN_KELM_DIR = refusing(1, 'token_stale').folder
  const args = ['clone', `${cloud.env.VELLORAN_VAULT_URL}/x`, join(parent, 'new')]
  const repository = 'cd'.repeat(16)
  await cloud.rule({ service: 'hub', path: 'token', status: 200, json: { ok: true, token: 'minted.for.test' } })
  expect((await kelm(parent, args, { repoHint: repository })).ok).toBe(true)
  expect(cleared).toEqual([{ destination: join(parent, 'new'), existedBefore: false, repository, args }])
})

test('a run without a token says why when the engine asks for one, and is not repeated', async () => {
  process.env.VELLORAN_TOKEN = 'no-such-login'
  clearVaultJwt()
  process.env.VELLORAN_KELM_DIR = refusing(1, 'Not authenticated').folder
  const { ok, out } = await kelm(newCopy(), ['push'])
  expect(ok).toBe(false)
  expect(out).toMatch(/^\[Error\] Not authenticated\n\n\(.*sign.*in.*\)\n$/i)
})

test('a run that got no token, as the hub was away, is refused as by a vault that is busy', async () => {
  await cloud.rule({ path: '/token/scoped', drop: true })
  process.env.VELLORAN_KELM_DIR = refusing(1, 'Not authenticated').folder
  const { ok, out } = await kelm(newCopy(), ['push'])
  expect([ok, whyStopped(out).vaultBusy]).toEqual([false, true])
})

test.each([
  ['asked', () => cloud.switches({ clientFloor: { minimum: '99.0.0', message: null, how: null } })],
  ['minting', () => cloud.rule({ path: '/token/scoped', status: 426, json: { minimum: '99.0.0' } })],
])('an online run is refused for a client that is too old, as told when %s; an offline one is not', async (_, tell) => {
  await tell()
  process.env.VELLORAN_KELM_DIR = scriptedKelm(`out(JSON.stringify([argv, env.VELLORAN_VAULT_JWT ?? null]))`)
  const root = newCopy()
  expect(await kelm(root, ['push'])).toEqual({ ok: false, out: expect.stringContaining('version 99.0.0 or newer') })
  expect(await kelm(root, ['push'], { offline: true })).toEqual({
    ok: true,
    out: '[["--offline","--non-interactive","push"],null]\n',
  })
})

test('no run that writes starts on a nearly full drive', async () => {
  const root = newCopy()
  process.env.VELLORAN_KELM_DIR = scriptedKelm(`out('made')`)
  process.env.VELLORAN_FREE_BYTES = '1000'
  const offline = { offline: true }
  expect(await kelm(root, ['branch', 'switch', 'x'], offline)).toEqual({
    ok: false,
    out: 'this drive has 1 KB free and needs at least 512 MB to write safely. Nothing was changed. Clear some space and try again.',
  })
  expect((await kelm(root, ['branch', 'list'], offline)).ok).toBe(true)
  expect((await kelm(root, ['status'], offline)).ok).toBe(true)
  expect((await kelm(root, ['--json', 'file', 'history', 'a.txt'], offline)).ok).toBe(true)
  expect((await kelm(root, ['--json', 'file', 'write', '--path', 'a.txt'], offline)).ok).toBe(false)
  measureAgain()
  process.env.VELLORAN_MIN_FREE_BYTES = '0'
  expect((await kelm(root, ['push'], offline)).ok).toBe(true)
})

test('a sync that saw no more than this copy is made again with a fresh token', async () => {
  const runs = join(tempFolder('runs'), 'runs')
  process.env.VELLORAN_KELM_DIR = scriptedKelm(`
    const fs = require('fs')
    const isFirst = !fs.existsSync(${JSON.stringify(runs)})
    fs.writeFileSync(${JSON.stringify(runs)}, '')
    out(isFirst ? 'could not read remote revision: synchronizing against local history only' : 'in step')`)
  expect(await kelm(newCopy(), ['sync'])).toEqual({ ok: true, out: 'in step\n' })
})
