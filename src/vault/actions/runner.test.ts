import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { become } from '../../../test/support/person.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { accountApi } from '../cloud/account-api.ts'
import { showInApp } from '../service-calls/show-in-app.ts'
import { startVault } from '../start.ts'
import { resetForTests, runnerResume, runnerStart, runnerStatus, runnerStop } from './runner.ts'
import { runnerMachine } from './runner-machine.ts'
import { projectActionStart } from './start-action.ts'

vi.mock('../service-calls/show-in-app.ts', { spy: true })

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
let id = ''
let root = ''

beforeAll(async () => {
  become(ann)
  startVault()
  ;({ id, folder: root } = await hostedProject(cloud, ann, 'plans', { 'a.txt': 'a' }))
})
afterAll(resetForTests)

const held = () => JSON.parse(readFileSync(join(vaultHost().userDataDir(), 'runner', 'held.json'), 'utf8'))

test("a machine becomes a runner only with its person's yes, which is asked for once", async () => {
  await cloud.rule({ path: '/api/runners', times: 1, drop: true })
  expect(await runnerStart({ project: root })).toMatchObject({ ok: false, code: 'offline' })
  expect(await runnerStart({ project: root })).toMatchObject({ ok: false, code: 'needs_app' })
  vi.mocked(showInApp).mockResolvedValueOnce({ shown: false, timedOut: true })
  expect(await runnerStart({ project: root })).toMatchObject({ ok: false, code: 'not_confirmed' })
  vi.mocked(showInApp).mockResolvedValueOnce({ ok: true, shown: true, yes: false })
  expect(await runnerStart({ project: root })).toMatchObject({ ok: false, code: 'not_confirmed' })
  const asks: object[] = []
  let yes = false
  vi.mocked(showInApp).mockImplementation(async ask => {
    asks.push(ask)
    return { shown: true, yes }
  })
  expect(await runnerStart({ project: root })).toMatchObject({ ok: false, code: 'not_confirmed' })
  // Somebody else signed in after the yes.
  expect(await runnerStart({ project: root }, { agreedAs: 'eve' })).toMatchObject({ code: 'not_confirmed' })
  expect(await runnerStatus({ project: id })).toMatchObject({ ok: true, here: false, listening: false })

  yes = true
  const started = await runnerStart({ project: root }, { name: 'My box!', hold: true })
  expect(started).toMatchObject({ ok: true, here: true, listening: true, name: 'My-box-' })
  expect(asks.at(-1)).toMatchObject({ confirm: 'runner-on', place: 'plans', kind: 'project', machine: 'My-box-' })
  expect(asks.at(-1)).toMatchObject({
    warning: expect.stringContaining('anyone who can push to this project can make a step run here'),
  })
  const again = await runnerStart({ project: id }, { hold: true })
  expect(again.loop).toBe(started.loop)
  expect(asks).toHaveLength(3)
  expect(held()).toEqual({ v: 1, places: [{ project: id }] })
})

test('a second machine of one name is told the one that it got, and keeps it', async () => {
  const two = await hostedProject(cloud, ann, 'two', {})
  const other = { project: two.id, machine: 'm-another1', name: 'box' }
  expect(await accountApi('/api/runners/register', { method: 'POST', body: other })).toMatchObject({ ok: true })
  vi.mocked(showInApp).mockResolvedValueOnce({ shown: true, yes: true })
  expect(await runnerStart({ project: two.id }, { name: 'box', listen: false })).toMatchObject({ name: 'box-2' })
  expect(runnerMachine()).toMatchObject({ name: 'box-2' })
})

test('a held place is taken up at the next start, until it is switched off', async () => {
  resetForTests()
  for (const trouble of [{ drop: true }, { status: 503 }])
    await cloud.rule({ path: '/api/runners/register', times: 1, ...trouble })
  expect(await runnerResume()).toEqual([{ place: { project: id }, ok: true }])
  expect(await runnerResume()).toEqual([])
  expect(await runnerStatus({ project: id })).toMatchObject({ here: true, listening: true })
  expect(await runnerStop({ project: id })).toMatchObject({ ok: true, stopped: true })
  // The cloud knows nothing of it any more.
  expect(await runnerStop({ project: id })).toMatchObject({ ok: true, stopped: true })
  expect(await runnerStatus({ project: id })).toMatchObject({ here: false, listening: false })
  expect(held()).toEqual({ v: 1, places: [] })
})

test('a machine that serves a team runs the actions of all its projects, until it is taken off the list', async () => {
  const team = cloud.team('Works', 'ann@example.com:owner')
  const files = { '.velloran/actions/hi.yml': 'on: manual\nruns-on: team\nsteps: [{ run: "echo hi" }]\n' }
  const early = await hostedProject(cloud, ann, 'early', files, { team })
  const late = await hostedProject(cloud, ann, 'late', files, { team })
  expect(await projectActionStart(early.folder, 'hi')).toMatchObject({ ok: true })
  const asks: object[] = []
  vi.mocked(showInApp).mockImplementation(async ask => {
    asks.push(ask)
    return { shown: true, yes: true }
  })
  const { loop } = await runnerStart({ team }, { hold: true })
  expect(asks).toMatchObject([{ kind: 'team', place: 'Works' }])
  const ran = () => loop!.ran.map(({ action, outcome }) => `${action} ${outcome}`)
  await expect.poll(ran).toEqual(['hi ok'])
  expect(await projectActionStart(late.id, 'hi')).toMatchObject({ ok: true })
  await expect.poll(ran).toEqual(['hi ok', 'hi ok'])
  // An answer without the list does not switch it off.
  await cloud.rule({ method: 'GET', path: '/api/runners', status: 200, times: 1 })
  expect(await projectActionStart(late.id, 'hi')).toMatchObject({ ok: true })
  await expect.poll(ran).toEqual(['hi ok', 'hi ok', 'hi ok'])

  // Somebody takes the machine off the team's list on the website.
  const body = { team, machine: runnerMachine().id }
  expect(await accountApi('/api/runners/unregister', { method: 'POST', body })).toMatchObject({ ok: true })
  expect(await projectActionStart(early.id, 'hi')).toMatchObject({ ok: true })
  await loop!.closed
  expect(await runnerStatus({ team })).toMatchObject({ here: false, listening: false })
  expect(held()).toEqual({ v: 1, places: [] })
})

test.each([{ team: 'a b' }, { team: 'x'.repeat(129) }, { project: '/nowhere' }, { project: 'A'.repeat(32) }, {}])(
  '%j is no place',
  async place => {
    expect(await runnerStart(place)).toMatchObject({ ok: false, code: 'not_published' })
  },
)
