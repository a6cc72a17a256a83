/*
 * Runs the real engine against a local cloud and expects the same answer whether a command goes
 * through a child process, a resident or the pipe. The setup builds one project with a first save
 * and unsaved changes, which the tests share. They run in order: the push changes what the vault
 * holds, and the last test adds a file.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { unsavedOf } from '../history/project-status.ts'
import { resetForTests as readSwitches } from './environment-switches.ts'
import { kelm, kelmTransfer } from './kelm.ts'
import type { KelmResult } from './kelm-result.ts'
import { kelmRows } from './output/output-lines.ts'
import { resetForTests as closePipe, startResidentPipe } from './residents/pipe-server.ts'
import { residentDiffJson } from './residents/resident-call.ts'
import { resetForTests as dropPool } from './residents/resident-pool.ts'
import { repoIdAt } from './vault-paths.ts'

const cloud = await startCloud()
const root = tempFolder('project')
const address = `${cloud.env.VELLORAN_VAULT_URL}/project-0123456789ab`

/**
 * Sets both variables each time, so nothing is left over from the road before; "child" is what
 * remains when both are off. The switches are reset after the change, not before.
 */
function take(road: 'child' | 'resident' | 'pipe'): void {
  process.env.VELLORAN_KELM_RESIDENT = road === 'resident' ? '1' : '0'
  process.env.VELLORAN_KELM_PIPE = road === 'pipe' ? '1' : '0'
  readSwitches()
}

/**
 * For setup steps that have to succeed: a failed run stops here with its output in the assertion.
 */
async function must(args: string[], offline = true): Promise<string> {
  const run = await kelm(root, args, { offline })
  expect(run).toMatchObject({ ok: true, out: expect.anything() })
  return run.out
}

beforeAll(async () => {
  become(newPerson('Ann'))
  Object.assign(process.env, cloud.env, cloud.account('ann').env, { VELLORAN_KELM_DAEMON: '0' })
  // The process id keeps test runs side by side from sharing a pipe.
  process.env.VELLORAN_KELM_PIPE_NAME = `real-${process.pid}`
  // Both are on while the pipe starts; `take('child')` then turns them off for the rest of the
  // setup.
  process.env.VELLORAN_KELM_RESIDENT = process.env.VELLORAN_KELM_PIPE = '1'
  readSwitches()
  expect(await startResidentPipe()).toBe(true)
  take('child')
  await must(['repository', 'create', address])
  // The project was created offline, so a second create, run online from a throwaway folder, gives
  // the vault the same address and id.
  const register = await kelm(tempFolder('register'), ['repository', 'create', address, '--id', repoIdAt(root)!])
  expect(register).toMatchObject({ ok: true })
  mkdirSync(join(root, 'docs'))
  for (const name of ['a.txt', 'b ü.txt', 'docs/c.txt']) writeFileSync(join(root, name), `${name}\n`)
  await must(['stage', '.', '--scan'])
  await must(['--identity', 'Ann <ann@example.com>', 'commit', 'first', '--non-interactive'])
  // These come after the commit, so that status and diff have a changed and a deleted file to
  // report.
  writeFileSync(join(root, 'a.txt'), 'changed\n')
  rmSync(join(root, 'docs/c.txt'))
  // Vitest calls a function returned from `beforeAll` once the tests are done.
  return () => {
    closePipe()
    dropPool()
  }
})

/** Makes a run on every road, expects one answer and gives it. */
async function onEveryRoad(args: string[], offline: boolean): Promise<KelmResult> {
  const answers: KelmResult[] = []
  for (const road of ['child', 'resident', 'pipe'] as const) {
    take(road)
    answers.push(await kelm(root, args, { offline }))
  }
  // The child's answer is the yardstick, and the whole result is compared, `ok` included.
  expect(answers[1]).toEqual(answers[0])
  expect(answers[2]).toEqual(answers[0])
  return answers[0]!
}

test.each([
  ['status'],
  ['diff'],
  ['history', '5'],
  ['branch', 'list'],
  ['file', 'info', join(root, 'a.txt')],
  ['history', '5', '--revision', 'ffffffffffff'],
])('the engine answers %s the same on every road', async (...args) => {
  // Asks only for some output and not for `ok`, so a run that fails may pass too, provided it
  // fails alike on every road.
  expect((await onEveryRoad(['--json', ...args], true)).out).not.toBe('')
})

test('a push over a resident reaches the vault, and online reads answer the same on every road', async () => {
  take('resident')
  const pushed = await kelmTransfer(root, ['push'])
  // Revision 1 is the single commit from the setup; the `m` flag lets its line stand anywhere in
  // the output.
  expect(pushed).toEqual({ ok: true, out: expect.stringMatching(/^Pushed revision 1 -> [0-9a-f]{64}$/m) })
  const status = await onEveryRoad(['--json', 'status'], false)
  const [copy] = kelmRows<{ revision: string; revisionRemote: string }>(status.out, 'repositoryStatusRevision')
  // Equal ids show that the vault now holds the save this copy stands on.
  expect(copy!.revisionRemote).toBe(copy!.revision)
  expect((await onEveryRoad(['--remote', 'history', '5', '--json'], false)).ok).toBe(true)
})

test('a quick diff needs an engine that stays', async () => {
  writeFileSync(join(root, 'new.txt'), 'new')
  take('pipe')
  expect(unsavedOf((await residentDiffJson(root))!.out)).toContainEqual({ rel: 'new.txt', change: 'A' })
  take('child')
  // With both roads off there is no engine to ask, and the answer is undefined instead of a slower
  // run.
  expect(await residentDiffJson(root)).toBeUndefined()
})
