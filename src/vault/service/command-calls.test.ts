/*
 * Checks which calls are run and which are refused, that accepted commands take turns, and which
 * part of an environment counts in a call. The calls go through a small stand-alone host object
 * whose run function a test can replace, so no real command starts. The refusal cases begin with a
 * call that this host accepts and change one thing in it.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { callEnv, callSettings, settingsDiffer } from './call-environment.ts'
import { commandCalls } from './command-calls.ts'
import type { ServiceCall, ServiceHost } from './service-host.ts'

const CALL = { argv: ['status'], cwd: '/', env: {}, dataDir: '/data', identity: 'ann', build: '1.4.0', kelm: '1:2' }

function service(run?: (call: ServiceCall) => Promise<number>) {
  const host = {
    dataDir: () => '/data',
    stamp: () => ({ build: '1.4.0', kelm: '1:2' }),
    identity: () => 'ann',
    startedWith: { VELLORAN_CLAIM_RENEW_MS: '5', VELLORAN_TOKEN: 'secret', KELM_MAX_CONNECTIONS: '4' },
    run: async (call: ServiceCall) => ({ code: await (run ?? (async () => 0))(call), stdout: 'out', stderr: '' }),
  } as Partial<ServiceHost> as ServiceHost
  const calls = commandCalls(host)
  const ask = (body: object, gone = new AbortController().signal) => calls.answer(body, () => {}, gone)
  return { calls, ask }
}
/**
 * Enough to match startedWith: VELLORAN_TOKEN rides along with a call and is not compared, and
 * KELM_MAX_CONNECTIONS is forgiven when the service alone has it.
 */
const SAME = { VELLORAN_CLAIM_RENEW_MS: '5' }

// The change is spread last, so `env: {}` replaces SAME and `identity: undefined` takes the name
// away. 257 words and 65,537 characters are each one past the limit.
test.each([
  ['as the service itself would', {}, 200, {}],
  ['with too many words', { argv: Array(257).fill('x') }, 400, {}],
  ['with a word too long', { argv: ['x'.repeat(65_537)] }, 400, {}],
  ['for another data folder', { dataDir: '/other' }, 409, { dataDir: '/data' }],
  ['for an older build', { build: '1.3.0' }, 409, { code: 'build', age: 'other' }],
  ['for a newer build', { build: '1.5.0' }, 409, { code: 'build', age: 'older' }],
  ['as somebody else', { identity: 'bob' }, 409, {}],
  ['as nobody', { identity: undefined }, 409, {}],
  ['with other settings', { env: {} }, 409, { keys: ['VELLORAN_CLAIM_RENEW_MS'] }],
])('a command %s', async (_name, change, status, fields) => {
  const { ask } = service()
  expect(await ask({ ...CALL, env: SAME, ...change })).toMatchObject({ status, body: fields })
})

test('commands run one after another, and none for a caller who has gone', async () => {
  const ran: string[] = []
  const { ask, calls } = service(async ({ argv }) => {
    ran.push(`${argv} begins`)
    await wait(20)
    ran.push(`${argv} ends`)
    return 3
  })
  const gone = new AbortController()
  const answers = ['one', 'gone', 'two'].map(word =>
    ask({ ...CALL, env: SAME, argv: [word] }, word === 'gone' ? gone.signal : undefined),
  )
  gone.abort()
  // Even the first turn begins in a later microtask, so right after the calls all three still
  // wait, the aborted one included.
  expect(calls.counts()).toEqual({ running: 0, waiting: 3, made: 0 })
  const [one, none, two] = await Promise.all(answers)
  expect(ran).toEqual(['one begins', 'one ends', 'two begins', 'two ends'])
  expect(one?.body).toMatchObject({ ok: true, code: 3, stdout: 'out' })
  expect(none).toBeUndefined()
  // The time runs from acceptance: 20 ms behind the first command and 20 of its own make about 40,
  // and 35 leaves the timers some slack.
  expect(two?.body.ms).toBeGreaterThanOrEqual(35)
})

test('of an environment only our settings and the names of agents go with a call', () => {
  const long = 'x'.repeat(4097)
  const env = { PATH: '/bin', VELLORAN_x: '1', CLAUDECODE: '1', KELM_A: long, KELM_B: '', VELLORAN_TOKEN: 't' }
  // VELLORAN_x fails on its small letter and KELM_A is one character over 4096. An empty value
  // travels with the call, though callSettings leaves it out of the comparison.
  expect(callEnv(env)).toEqual({ CLAUDECODE: '1', KELM_B: '', VELLORAN_TOKEN: 't' })
  const settings = callSettings({ KELM_MAX_CONNECTIONS: '4', VELLORAN_B: '1', VELLORAN_A: '', VELLORAN_TOKEN: 't' })
  expect(settings.map(([name]) => name)).toEqual(['KELM_MAX_CONNECTIONS', 'VELLORAN_B'])
  expect(settingsDiffer(settings, [])).toEqual(['VELLORAN_B'])
  expect(settingsDiffer(settings, [['KELM_MAX_CONNECTIONS', '8']])).toEqual(['KELM_MAX_CONNECTIONS', 'VELLORAN_B'])
})
