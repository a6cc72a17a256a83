import { rm } from 'node:fs/promises'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { folderWith, writeAt } from '../../../test/support/folder-with.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { become } from '../../../test/support/person.ts'
import { fetchShareIndex } from '../cloud/share-listing.ts'
import { switchBranch } from '../copy/moves/branch-switch.ts'
import { saveNow } from '../copy/saves/asked-saves.ts'
import { kelm } from '../engine/kelm.ts'
import { addFolder } from '../folders/add-folder.ts'
import { lookForUnsent, unsentBranches } from '../history/unsent-branches.ts'
import { mintSlug, recordAddress, slugFor } from '../projects/cloud-address.ts'
import { changeProject, loadProjects, projectsNow } from '../projects/projects-file.ts'
import { repoIdOf } from '../projects/repo-id.ts'
import { onPublishProgress, type PublishProgress } from '../turns/progress.ts'
import { runtimeOf } from '../turns/runtime.ts'
import { disconnectFromCloud } from './disconnect.ts'
import { publishToHosted, publishToVault } from './publish.ts'
import { placementNames, setHome } from './team-and-region.ts'
import { hostedAccess, setVisibility } from './visibility.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
const ben = member(cloud, 'Ben')

/** Ann's, two that are to be published and one that is. */
let notes = ''
let stubborn = ''
let plans = ''

beforeAll(async () => {
  become(ann)
  notes = await project('Field Notes')
  stubborn = await project('Stubborn')
  plans = (await hostedProject(cloud, ann, 'Plans', { 'a.txt': 'one\n' }, { publicLink: true })).folder
})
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

test('a project that is not published keeps its choices until it is', async () => {
  expect(setHome(notes, { team: 'x'.repeat(129), region: 'mars', publicLink: 'yes' })).toEqual({
    ok: false,
    error: 'name a team, public or private, or a region',
  })
  const team = cloud.team('Choosers', 'ann@example.com:admin')
  const shut = { team, region: 'oc', publicLink: false }
  expect(setHome(notes, { ...shut, more: 1 })).toEqual({ ok: true, home: shut })
  expect(setHome(notes, { team })).toEqual({ ok: true, home: { team } })
  await cloud.clear()
  expect(await setVisibility(notes, 'public')).toEqual({ ok: true, publicLink: true, changed: true })
  expect(await cloud.requests()).toEqual([])
  expect(await placementNames(notes)).toEqual({ team: 'Choosers', publicLink: true, chosen: true })
  setHome(notes, null)
  expect(await placementNames(notes)).toMatchObject({
    team: '',
    chosen: false,
    choose: expect.arrayContaining(['Choosers']),
  })
  expect(mintSlug(notes)).not.toBe(mintSlug(notes))
})

test('a first publish makes the cloud copy as it was chosen, and its link serves the newest save', async () => {
  expect(setHome(notes, { publicLink: true, region: 'oc', team: 'not a team' })).toMatchObject({
    home: { publicLink: true, region: 'oc' },
  })
  writeAt(`${notes}/b.txt`, 'written since the first save\n')
  expect(await saveNow(notes, 'more')).toMatchObject({ ok: true })
  writeAt(`${notes}/draft.txt`, 'left out of it\n')
  const phases: PublishProgress[] = []
  const stop = onPublishProgress(event => phases.push(event))
  const published = await publishToHosted(notes)
  stop()
  expect(published).toMatchObject({ ok: true, publicLink: true, region: 'oc' })
  const url = published.ok ? published.url : ''
  become(ben)
  const seen = await fetchShareIndex(url)
  expect(seen.ok && seen.index.files.map(({ path }) => path).sort()).toEqual([
    '.quarnignore',
    '.velloran.json',
    'a.txt',
    'b.txt',
  ])
  become(ann)
  const record = recordOf(notes)
  expect(record).toMatchObject({ region: 'oc', hostedUrl: url, vaultAt: expect.any(Number) })
  expect(record.home).toBeUndefined()
  expect(await asked('/api/vault/rename')).toEqual([expect.objectContaining({ name: 'Field Notes' })])
  expect([...new Set(phases.map(({ phase }) => phase))]).toEqual(['pushing', 'linking', 'checking', 'done'])
  expect(runtimeOf(notes)).toMatchObject({ status: 'ready', busy: false })
})

test('who changes their mind while the first push runs is heard', async () => {
  const folder = await project('Secrets')
  const publishing = publishToVault(folder, { publicLink: true })
  await vi.waitFor(async () => expect(await asked('/api/projects/intent')).toHaveLength(1), 120_000)
  // Who is told to say it again, as the push takes long, does.
  const decided = async () => expect(await setVisibility(folder, 'private')).toEqual({ ok: true, publicLink: false })
  await vi.waitFor(decided, 120_000)
  expect(await publishing).toMatchObject({ ok: true })
  expect(await hostedAccess(folder)).toEqual({ publicLink: false })
})

test('who may not give a public link hears whom to ask', async () => {
  const team = cloud.team('Editors', 'ben@example.com:admin', 'ann@example.com:editor')
  const folder = await project('Drafts')
  const refused = {
    ok: false,
    code: 'not_admin',
    error: expect.stringMatching(/owner and admins .* Ask one of them\.$/),
  }
  expect(await publishToVault(folder, { team, publicLink: true })).toEqual(refused)
  expect(await publishToVault(folder, { team, publicLink: false })).toMatchObject({ ok: true })
  expect(await setVisibility(folder, 'public')).toEqual(refused)
})

test('an address that somebody else holds is given up, unless it came from a link', async () => {
  const held = slugFor(plans)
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

test('a project made while another cloud was in use goes to the one in use now', async () => {
  const older = await project('Older')
  writeAt(`${older}/.quarn/config.toml`, 'remote_url = "velloran://127.0.0.1:9"\n')
  expect(await publishToVault(older)).toMatchObject({ ok: true })
})

test('publishing again sends what is new and leaves open who may read it', async () => {
  writeAt(`${plans}/b.txt`, 'two\n')
  expect(await publishToHosted(plans)).toMatchObject({ ok: true, publicLink: true })
  expect(await asked('/api/projects/intent')).toEqual([])
  expect(await publishToHosted(plans, { publicLink: false })).toMatchObject({ ok: true, publicLink: false })
  expect(await publishToHosted(plans, { region: 'oc' })).toMatchObject({ ok: false, code: 'region_fixed' })
})

test('what stands in the way of a publish is said', async () => {
  process.env.VELLORAN_TOKEN = ''
  expect(await publishToVault(stubborn)).toEqual({ ok: false, error: 'sign in first' })
  become(ann)
  // Free at first, the address is somebody else's a moment later.
  await cloud.rule({ path: '/r/', times: 2, status: 404, json: { ok: false, code: 'unknown' } })
  await cloud.rule({ path: '/r/', status: 200, json: { ok: true, repository: 'f'.repeat(32) } })
  const ofAnother = expect.stringContaining('did not register the address')
  expect(await publishToVault(stubborn)).toEqual({ ok: false, error: ofAnother })
  await cloud.clear()
  await cloud.rule({ path: '/v1/engine/land', times: 1, status: 403, json: { ok: false, error: 'quota reached' } })
  expect(await publishToVault(stubborn)).toMatchObject({ ok: false })
  expect(recordOf(stubborn).vaultAt).toBeUndefined()
})

test('the next try goes through, and sends main from another branch too: a link shows it', async () => {
  await kelm(stubborn, ['branch', 'create', 'feature'], { offline: true })
  await kelm(stubborn, ['branch', 'switch', 'feature'], { offline: true })
  writeAt(`${stubborn}/b.txt`, 'two\n')
  const published = await publishToHosted(stubborn)
  expect(published).toMatchObject({ ok: true })
  const seen = await fetchShareIndex(published.ok ? published.url : '')
  const files = seen.ok ? seen.index.files.map(({ path }) => path) : []
  expect([files.includes('a.txt'), files.includes('b.txt')]).toEqual([true, false])
})

test('a first publish sends the saves of every branch, and one that has none of its own is no save to send', async () => {
  const atlas = await project('Branches')
  for (const name of ['side', 'main', 'empty', 'main']) {
    if (name !== 'main') await kelm(atlas, ['branch', 'create', name], { offline: true })
    expect(await switchBranch(atlas, name)).toMatchObject({ ok: true })
    writeAt(`${atlas}/a.txt`, `${name}\n`)
    if (name !== 'empty') await saveNow(atlas, name)
    else writeAt(`${atlas}/a.txt`, 'main\n')
  }
  expect(await publishToVault(atlas)).toMatchObject({ ok: true })
  expect(await lookForUnsent(atlas)).toEqual([])
  await switchBranch(atlas, 'empty')
  await switchBranch(atlas, 'main')
  expect(await unsentBranches(atlas)).toEqual([])
})

test('a public publish that was cut short leaves nothing public for one that does not ask for it', async () => {
  const secret = await project('Secret')
  await cloud.rule({ path: '/v1/engine/land', times: 1, status: 403, json: { ok: false, error: 'stopped' } })
  expect(await publishToVault(secret, { publicLink: true })).toMatchObject({ ok: false })
  expect(await hostedAccess(secret)).toEqual({ publicLink: true })
  expect(await publishToVault(secret)).toMatchObject({ ok: true })
  expect(await hostedAccess(secret)).toEqual({ publicLink: false })
})

test('a project that was kept as a local one for a while stays open when it is published again, unless that is to be private', async () => {
  const atlas = await project('Atlas')
  expect(await publishToVault(atlas)).toMatchObject({ ok: true })
  expect(await setVisibility(atlas, 'public')).toMatchObject({ ok: true })
  expect(await disconnectFromCloud(atlas)).toMatchObject({ ok: true })
  expect(await publishToVault(atlas)).toMatchObject({ ok: true })
  expect(await hostedAccess(atlas)).toEqual({ publicLink: true })
  expect(await disconnectFromCloud(atlas)).toMatchObject({ ok: true })
  expect(await setVisibility(atlas, 'private')).toMatchObject({ ok: true })
  expect(await publishToVault(atlas)).toMatchObject({ ok: true })
  expect(await hostedAccess(atlas)).toEqual({ publicLink: false })
})

test('a project that others closed to somebody goes to a cloud of their own once it was kept here alone', async () => {
  const atlas = await project('Closed')
  changeProject(atlas, record => void Object.assign(record, { vaultAt: 1, remoteGoneAt: 2 }))
  expect(await publishToVault(atlas)).toMatchObject({ ok: false, code: 'remote_gone' })
  expect(await disconnectFromCloud(atlas)).toMatchObject({ ok: true })
  expect(await publishToVault(atlas)).toMatchObject({ ok: true })
  expect(recordOf(atlas)).not.toHaveProperty('cloudDeletedAt')
})

test('a project that is gone from the cloud or from this computer is not published', async () => {
  changeProject(stubborn, record => void (record.remoteGoneAt = Date.now()))
  await cloud.rule({ path: '/r/', times: 1, status: 410, json: { ok: false, code: 'deleted' } })
  expect(await publishToVault(stubborn)).toMatchObject({ ok: false, code: 'remote_gone' })
  // Somebody has brought it back.
  expect(await publishToVault(stubborn)).toMatchObject({ ok: true })
  await rm(stubborn, { recursive: true, maxRetries: 10 })
  changeProject(stubborn, record => void delete record.remoteGoneAt)
  expect(await publishToVault(stubborn)).toMatchObject({ error: "this project's folder is not reachable right now" })
})
