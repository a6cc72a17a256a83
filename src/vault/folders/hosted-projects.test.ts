import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { copyFolder } from '../../../test/support/folder-with.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { RESIDENT_ENGINE } from '../../../test/support/real-copy.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { kelm } from '../engine/kelm.ts'
import { stopVault } from '../engine/stopping.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { slugFor } from '../projects/cloud-address.ts'
import { changeProject, loadProjects } from '../projects/projects-file.ts'
import { addFolder } from './add-folder.ts'
import { getProjectsState } from './projects-state.ts'
import { renameProject, takeCloudNames } from './rename-project.ts'

const cloud = await startCloud()

beforeAll(() => {
  become(newPerson('Ann'))
  Object.assign(process.env, cloud.account('ann').env, RESIDENT_ENGINE)
})
afterAll(stopVault)

/** A copy with a repository on the vault that no project of this machine is of yet. */
async function hostedCopy(name: string): Promise<string> {
  const root = join(tempFolder(), name)
  mkdirSync(root)
  const address = `${cloud.env.VELLORAN_VAULT_URL}/${name}-0123456789ab`
  for (const run of [
    () => kelm(root, ['repository', 'create', address]),
    () => kelm(tempFolder(), ['repository', 'create', address, '--id', repoIdAt(root)!]),
    async () => writeFileSync(join(root, 'a.txt'), name),
    () => kelm(root, ['stage', '.', '--scan']),
    () => kelm(root, ['commit', 'first', '--non-interactive']),
    () => kelm(root, ['push']),
  ])
    expect((await run())?.ok ?? true).toBe(true)
  return root
}

const recordOf = (path: string) => loadProjects().projects.find(record => record.path === path)

test('a folder whose repository is hosted is taken up as that project, and its names follow each other', async () => {
  const path = await hostedCopy('plans')
  expect(await addFolder(path, { awaitImport: true })).toEqual({ ok: true })
  expect(recordOf(path)).toMatchObject({
    name: 'plans',
    vaultAt: expect.any(Number),
    slugFromLink: true,
    repoId: repoIdAt(path),
    // Its never-share list was saved just now.
    unpushedAt: expect.any(Number),
  })
  expect(slugFor(path)).toBe('plans-0123456789ab')

  expect(await renameProject(path, ' Our Plans ')).toEqual({ ok: true })
  const listed = async () => {
    const { projects, cloudOnly } = await getProjectsState({ cloud: 'fresh' })
    return [projects[0]?.name, cloudOnly]
  }
  expect(await listed()).toEqual(['Our Plans', []])

  const renameOnSite = (name: string) =>
    fetch(`${cloud.env.VELLORAN_AUTH_ORIGIN}/api/vault/rename`, {
      method: 'POST',
      headers: { authorization: `Bearer ${process.env.VELLORAN_TOKEN}`, 'content-type': 'application/json' },
      body: JSON.stringify({ repository: repoIdAt(path), name }),
    })
  // A name that it had before comes back, too.
  for (const name of ['Plans', 'Our Plans', 'Plans']) {
    expect(name === 'Plans' ? (await renameOnSite(name)).ok : (await renameProject(path, name)).ok).toBe(true)
    expect(await listed()).toEqual([name, []])
  }
  changeProject(path, record => void (record.copyLabel = 'desk'))
  expect((await renameOnSite('Plans 2027')).ok).toBe(true)
  expect(await listed()).toEqual(['Plans 2027 (desk)', []])
  // The file is saved with the project, whose other copies have no such label.
  expect(JSON.parse(readFileSync(join(path, '.velloran.json'), 'utf8'))).toEqual({ name: 'Plans 2027' })

  await cloud.rule({
    service: 'api',
    path: '/api/vault/rename',
    status: 403,
    json: { ok: false, code: 'no_write', error: 'not yours' },
  })
  expect(await renameProject(path, 'Mine (desk)')).toEqual({ ok: false, code: 'no_write', error: 'not yours' })
  expect(recordOf(path)?.name).toBe('Plans 2027 (desk)')
  await cloud.clear()
  expect(await renameProject(path, 'Plans 2028 (desk)')).toEqual({ ok: true })
  expect(await listed()).toEqual(['Plans 2028 (desk)', []])
  // A name without the label is that of this copy alone.
  expect(await renameProject(path, 'Mine')).toEqual({ ok: true })
  expect(await listed()).toEqual(['Mine', []])
  expect(JSON.parse(readFileSync(join(path, '.velloran.json'), 'utf8'))).toEqual({ name: 'Plans 2028' })
})

test('a project keeps a name of its own here when the cloud calls two the same', async () => {
  const paths = [await hostedCopy('twins'), await hostedCopy('twins-b')]
  for (const path of paths) await addFolder(path, { awaitImport: true })
  const body = { projects: paths.map(path => ({ repositoryId: repoIdAt(path)!, displayName: 'Twins' })) }
  for (let times = 0; times < 2; times++) takeCloudNames(body)
  expect(paths.map(path => recordOf(path)?.name).toSorted()).toEqual(['Twins', 'Twins-2'])
  expect(JSON.parse(readFileSync(join(paths[1]!, '.velloran.json'), 'utf8'))).toEqual({ name: 'Twins' })
})

test('a project that was just sent keeps its name, though the cloud knows only its address yet', async () => {
  const path = await hostedCopy('marsh')
  await addFolder(path, { awaitImport: true })
  expect(await renameProject(path, 'Marsh')).toEqual({ ok: true })
  const listed = (name: string) => ({ projects: [{ repositoryId: repoIdAt(path)!, name: 'marsh', displayName: name }] })
  changeProject(path, record => void delete record.lastCloudName)
  takeCloudNames(listed('marsh'))
  expect(recordOf(path)?.name).toBe('Marsh')
  for (const name of ['The Marsh', 'marsh']) {
    takeCloudNames(listed(name))
    expect(recordOf(path)?.name).toBe(name)
  }
})

test('a folder whose cloud copy was deleted is taken up as such', async () => {
  const path = await hostedCopy('old')
  await cloud.change('delete-project', { project: repoIdAt(path), restoreUntil: 1_900_000_000_000 })
  await addFolder(path, { awaitImport: true })
  expect(recordOf(path)).toMatchObject({
    cloudDeletedAt: expect.any(Number),
    cloudDeletedUntil: 1_900_000_000_000,
    repoId: repoIdAt(path),
  })
  expect(recordOf(path)).not.toHaveProperty('vaultAt')
})

test('the state goes on without the cloud and says why', async () => {
  await cloud.rule({ path: '/api/me/shares', status: 500, json: { error: 'the site rests' } })
  expect(await getProjectsState({ cloud: 'fresh' })).toMatchObject({
    cloudError: expect.stringContaining('the site rests'),
  })
  expect(await getProjectsState()).not.toHaveProperty('cloudOnly')
  await cloud.clear()
})

test('a copy of a project that somebody made beside it is told apart by the name of its folder', async () => {
  const path = await hostedCopy('pumps')
  const copy = `${path} - Copy`
  await addFolder(path, { awaitImport: true })
  copyFolder(path, copy)
  await addFolder(copy, { awaitImport: true })
  await getProjectsState({ cloud: 'fresh' })
  expect([path, copy].map(folder => recordOf(folder)?.name)).toEqual(['pumps', 'pumps (pumps - Copy)'])
})
