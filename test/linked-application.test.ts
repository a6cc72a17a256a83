import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import {
  getProjectsState,
  linkToService,
  onCopyMovedElsewhere,
  onTreeChanged,
  projectThreadsKept,
  resumeProjects,
  serviceLinkState,
  serviceStart,
  serviceStatus,
  serviceStop,
  setAutoPush,
  startVault,
  stopVault,
  threadWrite,
} from '../src/vault/index.ts'
import { member, startCloud } from './support/cloud.ts'
import { writeAt } from './support/folder-with.ts'
import { hostedProject } from './support/hosted-project.ts'
import { HOUSE } from './support/person.ts'
import { atTerminal } from './support/quarn.ts'

const SCRIPT = join(HOUSE, 'dist/quarn/program/share-cli.js')
const ARRIVES = { timeout: 120_000, interval: 200 }

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
const elsewhere = atTerminal('Ann-elsewhere', cloud.account('Ann').env)
afterAll(async () => {
  stopVault()
  await serviceStop()
})

let folder: string

test('the application replaces the background service of an older one, and knows of the saves that this took from the vault', async () => {
  process.env.VELLORAN_SERVICE_NO_LOGIN = '1'
  ;({ folder } = await hostedProject(cloud, ann, 'plans', { 'a.txt': 'one\n' }))
  setAutoPush(folder, true)
  startVault()
  await resumeProjects()
  process.env.VELLORAN_CLIENT_VERSION = '1.0.0'
  expect(await serviceStart(SCRIPT)).toMatchObject({ ok: true, started: true })
  process.env.VELLORAN_CLIENT_VERSION = '1.0.1'
  linkToService(SCRIPT)
  await vi.waitFor(() => expect(serviceLinkState().linked).toBe(true), ARRIVES)
  expect(await serviceStatus()).toMatchObject({ status: { build: '1.0.1' } })

  await elsewhere.quarn('clone plans --into . --all')
  writeAt(join(elsewhere.home, 'plans', 'a.txt'), 'two\n')
  await elsewhere.quarn('commit -m two', 'plans')
  await elsewhere.quarn('push', 'plans')
  await vi.waitFor(async () => {
    const { projects } = await getProjectsState()
    expect(projects).toMatchObject([{ versionCount: 2, incoming: [], lastVersionAt: expect.any(Number) }])
  }, ARRIVES)
})

test('the application knows soon of a save that came while the service did not hear the cloud', async () => {
  setAutoPush(folder, false)
  writeAt(join(elsewhere.home, 'plans', 'a.txt'), 'three\n')
  await elsewhere.quarn('commit -m three', 'plans')
  await cloud.kill()
  await cloud.start()
  await elsewhere.quarn('push', 'plans')
  await vi.waitFor(async () => {
    const { projects } = await getProjectsState()
    expect(projects).toMatchObject([{ incoming: [{ message: 'three' }] }])
  }, 30_000)
})

test('the application knows at once of a post that the cloud refused when it was sent later', async () => {
  await cloud.rule({ method: 'POST', path: '/board', status: 503 })
  expect(await threadWrite(folder, { project: true }, 'who?', { person: true })).toMatchObject({ queued: true })
  const refusals: unknown[] = []
  const off = onTreeChanged(async () => {
    const kept = await projectThreadsKept(folder)
    refusals.push(kept.ok && kept.unsent[0]?.refused)
  })
  await cloud.clear()
  await cloud.rule({ method: 'POST', path: '/board', status: 200, json: { answers: [{ message: 'no room' }] } })
  await vi.waitFor(() => expect(refusals).toContain('no room'), 30_000)
  off()
  await cloud.clear()
})

test('the application knows at once that a terminal chose files, which keeps the project from saving by itself', async () => {
  writeAt(join(folder, 'b.txt'), 'b')
  const heard = vi.fn()
  const off = onCopyMovedElsewhere(heard)
  await atTerminal('Ann', ann.env).quarn('add plans b.txt')
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(folder, 'stage'), 10_000)
  off()
})

test('a service that somebody stopped stays so until they start it', async () => {
  await vi.waitFor(() => expect(serviceLinkState().linked).toBe(true), ARRIVES)
  await serviceStop()
  await vi.waitFor(() => expect(serviceLinkState().error).toContain('not running'), ARRIVES)
  expect(await serviceStatus()).toEqual({ ok: true, running: false })
  await serviceStart(SCRIPT)
  await vi.waitFor(() => expect(serviceLinkState().linked).toBe(true), ARRIVES)
})
