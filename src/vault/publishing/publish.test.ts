import { rmSync } from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { folderWith, member, writeAt } from '../../../test/support/member.ts'
import { become } from '../../../test/support/person.ts'
import { fetchShareIndex } from '../cloud/share-listing.ts'
import { onPublishProgress, type PublishProgress } from '../engine/buses.ts'
import { kelm } from '../engine/kelm.ts'
import { addFolder } from '../folders/add-folder.ts'
import { mintSlug, recordAddress, slugFor } from '../projects/cloud-address.ts'
import { changeProject, loadProjects, projectsNow } from '../projects/projects-file.ts'
import { repoIdOf } from '../projects/repo-id.ts'
import { runtimeOf } from '../projects/runtime.ts'
import { placementNames, setHome } from './placement.ts'
import { publishToVault } from './publish.ts'
import { publishToHosted } from './publish-hosted.ts'
import { setVisibility } from './visibility.ts'

vi.setConfig({ testTimeout: 120_000 })
const cloud = await startCloud()
const ann = member(cloud, 'Ann')
const ben = member(cloud, 'Ben')

beforeEach(async () => {
  become(ann)
  await cloud.clear()
})

async function project(name: string, files: Record<string, string> = { 'a.txt': 'one\n' }): Promise<string> {
  const folder = folderWith(name, files)
  expect(await addFolder(folder, { awaitImport: true })).toEqual({ ok: true })
  return folder
}

const recordOf = (folder: string) => projectsNow().projects.find(({ path }) => path === folder)!

async function asked(path: string): Promise<Record<string, unknown>[]> {
  return (await cloud.requests()).filter(request => request.path === path).map(({ body }) => body)
}

test('a first publish makes the cloud copy as it was chosen, and its link serves the newest save', async () => {
  const folder = await project('Field Notes')
  expect(setHome(folder, { publicLink: true, region: 'oc', team: 'not a team' })).toMatchObject({
    home: { publicLink: true, region: 'oc' },
  })
  writeAt(`${folder}/b.txt`, 'written since the first save\n')
  const phases: PublishProgress[] = []
  const stop = onPublishProgress(event => phases.push(event))
  const published = await publishToHosted(folder)
  stop()
  expect(published).toMatchObject({ ok: true, publicLink: true, region: 'oc' })
  const url = published.ok ? published.url : ''
  become(ben)
  const seen = await fetchShareIndex(url)
  expect(seen.ok && seen.index.files.map(({ path }) => path)).toContain('b.txt')
  become(ann)
  const record = recordOf(folder)
  expect(record).toMatchObject({ region: 'oc', hostedUrl: url, vaultAt: expect.any(Number) })
  expect(record.home).toBeUndefined()
  expect(await asked('/api/vault/rename')).toEqual([expect.objectContaining({ name: 'Field Notes' })])
  expect([...new Set(phases.map(({ phase }) => phase))]).toEqual(['saving', 'pushing', 'linking', 'checking', 'done'])
  expect(runtimeOf(folder)).toMatchObject({ status: 'ready', busy: false })
})

test('publishing again sends what is new and leaves the project as private as it is', async () => {
  const folder = await project('Diary')
  expect(await publishToHosted(folder)).toMatchObject({ ok: true, publicLink: false })
  await cloud.clear()
  writeAt(`${folder}/b.txt`, 'two\n')
  expect(await publishToHosted(folder)).toMatchObject({ ok: true, publicLink: false })
  expect(await asked('/api/projects/intent')).toEqual([])
  expect(await publishToHosted(folder, { publicLink: true })).toMatchObject({ ok: true, publicLink: true })
  expect(await publishToHosted(folder, { region: 'oc' })).toMatchObject({ ok: false, code: 'region_fixed' })
})

test('an address that somebody else holds is given up, unless it came from a link', async () => {
  const held = slugFor(await project('Held'))
  expect(await publishToHosted(projectsNow().projects.at(-1)!.path, { publicLink: true })).toMatchObject({ ok: true })
  become(ben)
  const folder = await project('Mine')
  recordAddress(loadProjects(), repoIdOf(folder)!, held)
  changeProject(folder, record => void (record.slugFromLink = true))
  expect(await publishToVault(folder)).toEqual({
    ok: false,
    error: `the address ${held} belongs to another project. Choose another (\`--as <name>\`)`,
  })
  changeProject(folder, record => void delete record.slugFromLink)
  expect(await publishToVault(folder)).toMatchObject({ ok: true })
  expect(slugFor(folder)).toMatch(/^mine-[a-z0-9]{12}$/)
})

test('from another branch, main is sent too: a link shows it', async () => {
  const folder = await project('Branched')
  await kelm(folder, ['branch', 'create', 'feature'], { offline: true })
  await kelm(folder, ['branch', 'switch', 'feature'], { offline: true })
  writeAt(`${folder}/b.txt`, 'two\n')
  const published = await publishToHosted(folder)
  expect(published).toMatchObject({ ok: true })
  const seen = await fetchShareIndex(published.ok ? published.url : '')
  const files = seen.ok ? seen.index.files.map(({ path }) => path) : []
  expect([files.includes('a.txt'), files.includes('b.txt')]).toEqual([true, false])
})

test('what stands in the way is said, and the next try goes through', async () => {
  const folder = await project('Stubborn')
  process.env.VELLORAN_TOKEN = ''
  expect(await publishToVault(folder)).toEqual({ ok: false, error: 'sign in first' })
  become(ann)
  await cloud.rule({ path: '/v1/engine/land', times: 1, status: 403, json: { ok: false, error: 'quota reached' } })
  expect(await publishToVault(folder)).toMatchObject({ ok: false })
  expect(recordOf(folder).vaultAt).toBeUndefined()
  expect(await publishToVault(folder)).toMatchObject({ ok: true })
  changeProject(folder, record => void (record.remoteGoneAt = Date.now()))
  expect(await publishToVault(folder)).toMatchObject({ ok: false, code: 'remote_gone' })
  rmSync(folder, { recursive: true })
  changeProject(folder, record => void delete record.remoteGoneAt)
  expect(await publishToVault(folder)).toMatchObject({ error: "this project's folder is not reachable right now" })
})

test('a project that is not published keeps its choices until it is', async () => {
  const folder = await project('Choices')
  expect(setHome(folder, { region: 'mars' })).toEqual({
    ok: false,
    error: 'name a team, public or private, or a region',
  })
  const team = cloud.team('Choosers', 'ann@example.com:admin')
  expect(setHome(folder, { team })).toEqual({ ok: true, home: { team } })
  await cloud.clear()
  expect(await setVisibility(folder, 'public')).toEqual({ ok: true, publicLink: true, changed: true })
  expect(await cloud.requests()).toEqual([])
  expect(await placementNames(folder)).toEqual({ team: 'Choosers', publicLink: true, chosen: true })
  setHome(folder, null)
  expect(await placementNames(folder)).toMatchObject({
    team: '',
    chosen: false,
    choose: expect.arrayContaining(['Choosers']),
  })
  expect(mintSlug(folder)).not.toBe(mintSlug(folder))
})
