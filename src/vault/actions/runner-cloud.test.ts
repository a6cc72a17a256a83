/*
 * Checks how vault requests are sent, retried and read, against a fake host with scripted answers.
 * The host hands out its answers in order and records each request and each forgotten token in one
 * list, so a test can compare the whole exchange. The machine tests use only its data folder, a
 * temporary one shared by the whole file.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { askVault } from './runner-cloud.ts'
import type { RunnerHost } from './runner-host.ts'
import { machineOf, runnerName } from './runner-machine.ts'
import { projectRuns } from './runs.ts'
import { startAction } from './start-action.ts'

const ID = 'a'.repeat(32)
const dataDir = mkdtempSync(join(tmpdir(), 'runner-cloud-'))
afterAll(() => rmSync(dataDir, { recursive: true, force: true }))

/** A host whose vault gives these answers one after another, and what it was asked. */
function hostWith(...answers: [status: number, body: unknown][]) {
  const asked: string[] = []
  const host = {
    vaultHttps: () => 'https://vault',
    vaultJwt: async () => 'token',
    forgetJwt: () => void asked.push('forgot the token'),
    dataDir: () => dataDir,
    async fetch(address: string, { body = '' }: { body?: string } = {}) {
      // Only the part after the repository's address is kept, followed by the body if there is
      // one.
      asked.push(`${address.slice(`https://vault/v1/repositories/${ID}`.length)} ${body}`.trim())
      // With no answer left this throws, which askVault reports as an offline refusal.
      const [status, answer] = answers.shift()!
      return new Response(typeof answer === 'string' ? answer : JSON.stringify(answer), { status })
    },
  } as unknown as RunnerHost
  return { host, asked }
}

// The second 401 is returned as it came, since only the first attempt drops the token and asks
// again.
test('a token that is no longer taken is made anew, once', async () => {
  const { host, asked } = hostWith([401, {}], [401, { error: 'no' }])
  expect(await askVault(host, ID, '/runs')).toMatchObject({ ok: false, status: 401, error: 'no' })
  expect(asked).toEqual(['/runs', 'forgot the token', '/runs'])
})

// A message is shown in preference to the error word, which then serves as the code unless a code
// is given: "taken" with "bob has it" shows the latter and keeps "taken". An answer that is not
// JSON gets words made from its status.
test.each([
  [{ error: 'lease_gone' }, { error: 'lease_gone', code: 'lease_gone' }],
  [
    { error: 'taken', message: 'bob has it' },
    { error: 'bob has it', code: 'taken' },
  ],
  [
    { error: 'no', code: 'nothing' },
    { error: 'no', code: 'nothing' },
  ],
  ['<html>', { error: 'the vault answered 409' }],
])('the refusal %j is told as %j', async (said, refusal) => {
  expect(await askVault(hostWith([409, said]).host, ID, '/runs')).toMatchObject({ ok: false, ...refusal })
})

test('live runs come from every page, and what was read stays when one fails', async () => {
  // Each page also carries a run without a branch and a null, and neither may appear in the
  // result.
  const page = (action: string, next?: string) =>
    [200, { runs: [{ action, branch: 'main' }, { action }, null], next }] as [number, unknown]
  const whole = hostWith(page('a', 'c1'), page('b', 'c2'), page('c'))
  expect(await projectRuns(whole.host, ID)).toMatchObject({
    ok: true,
    next: null,
    runs: [{ action: 'a' }, { action: 'b' }, { action: 'c' }],
  })
  expect(whole.asked).toEqual(['/runs', '/runs?after=c1', '/runs?after=c2'])
  const cut = hostWith(page('a', 'c1'), [500, {}])
  expect(await projectRuns(cut.host, ID)).toMatchObject({ ok: false, runs: [{ action: 'a' }] })
})

// The branch is trimmed and its slash encoded, so that it stays one segment of the path.
test('an action starts on the branch named, or on the usual one', async () => {
  const { host, asked } = hostWith([200, {}], [200, {}])
  await startAction(host, ID, 'build')
  await startAction(host, ID, 'build', { branch: ' try/this ', inputs: { level: '3' } })
  expect(asked).toEqual([
    '/runs/build/default/start {"inputs":{}}',
    '/runs/build/try%2Fthis/start {"inputs":{"level":"3"}}',
  ])
})

test('a machine keeps its id and the last name it was given', () => {
  const file = join(dataDir, 'runner', 'machine.json')
  const { host } = hostWith()
  const { id } = machineOf(host, 'Build box')
  expect(id).toMatch(/^m-[0-9a-f]{24}$/)
  expect(machineOf(host)).toEqual({ id, name: 'Build-box' })
  // An id of another form is not kept: a new one is made and written back to the file.
  writeFileSync(file, '{"id":"abc","name":"x"}')
  const fresh = machineOf(host)
  expect(fresh.id).not.toBe('abc')
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(fresh)
})

// A run of unfit characters becomes one hyphen, so " (" gives a single one. Leading hyphens go, a
// trailing one stays, and a name with nothing left gets the fallback.
test.each([
  ['My Laptop (2)', 'My-Laptop-2-'],
  ['--x', 'x'],
  ['...', 'this-machine'],
])('the machine %s runs as %s', (host, name) => {
  expect(runnerName(host)).toBe(name)
})
