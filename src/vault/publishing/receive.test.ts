import { existsSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { become } from '../../../test/support/person.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { downloadLimitSet } from '../downloads/download-limit.ts'
import { partialDownloads } from '../downloads/partial-downloads.ts'
import { deleteFolder } from '../folders/whole-folders.ts'
import { slugFor } from '../projects/cloud-address.ts'
import { projectsNow } from '../projects/projects-file.ts'
import { repoIdOf } from '../projects/repo-id.ts'
import { isWatched } from '../watching/watch-tree.ts'
import { addFromLink, rememberedLink, rememberLink } from './add-from-link.ts'
import { installFromVault } from './clone-by-name.ts'
import { previewLink } from './preview-link.ts'

// The engine's own floor would stop a small disk first.
process.env.VELLORAN_MIN_FREE_BYTES = '0'
const cloud = await startCloud()
const ann = member(cloud, 'Ann')
const ben = member(cloud, 'Ben')

const FILES = { 'a.txt': 'one\n', 'docs/b.txt': 'two\n', 'docs/c.txt': 'three\n', 'big.bin': 'x'.repeat(100_000) }
const shared = { link: '', id: '', address: '' }

beforeAll(async () => {
  const { folder, id, url } = await hostedProject(cloud, ann, 'Shared Notes', FILES, { publicLink: true })
  Object.assign(shared, { link: url, id, address: slugFor(folder) })
})

beforeEach(async () => {
  become(ben)
  downloadLimitSet(null)
  await cloud.clear()
})

function filesIn(folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter(path => !path.startsWith('.') && path.includes('.'))
    .sort()
}

const asked = async (path: string) => (await cloud.requests()).filter(request => request.path.includes(path))

test('a link is looked into before it is received', async () => {
  const preview = await previewLink(shared.link)
  expect(preview).toMatchObject({ ok: true, name: 'Shared Notes', bytes: 100_014 })
  expect(preview.ok && preview.leaves.map(({ path }) => path)).toEqual(['a.txt', 'big.bin', 'docs/b.txt', 'docs/c.txt'])
  const { pathname } = new URL(shared.link)
  for (const elsewhere of [`https://elsewhere.example${pathname}`, `vellorans://elsewhere.example/${shared.address}`]) {
    expect(await previewLink(elsewhere)).toMatchObject({
      error: expect.stringContaining("not one of Velloran's hosts"),
    })
  }
  expect(await previewLink(`${process.env.VELLORAN_VAULT_URL}/${shared.address}`)).toMatchObject({ ok: true })
})

test('a link brings the history only, chosen folders, or everything', async () => {
  const parent = tempFolder('received')
  const bare = await addFromLink(shared.link, parent)
  expect(bare).toMatchObject({ ok: true, accessOnly: true, toGet: expect.any(Number), lane: 'clone' })
  const some = await addFromLink(shared.link, parent, { keep: [{ path: 'docs', dir: true }] })
  const whole = await addFromLink(
    `${process.env.VELLORAN_VAULT_URL}/${shared.address.toUpperCase()}?mode=snapshot`,
    parent,
    {
      take: 'all',
    },
  )
  const folders = [bare, some, whole].map(answer => (answer.ok ? answer.path : ''))
  expect(folders.map(filesIn)).toEqual([[], ['docs/b.txt', 'docs/c.txt'], Object.keys(FILES).sort()])
  // The window hears of what changes in them.
  expect(folders.every(isWatched)).toBe(true)
  const records = projectsNow().projects.filter(({ path }) => folders.includes(path))
  // Also without the file that tells it.
  expect(records.map(({ name }) => name)).toEqual(['Shared Notes', 'Shared Notes-2', 'Shared Notes-3'])
  for (const record of records) {
    expect(record).toMatchObject({ repoId: shared.id, hostedUrl: shared.link, slugFromLink: true, autoVersion: false })
  }
})

test('a project whose name has letters that no address takes gets a folder of that name', async () => {
  const { folder, url } = await hostedProject(cloud, ann, '海岸ガイド', { 'a.txt': 'one\n' }, { publicLink: true })
  const address = slugFor(folder)
  cloud.share(address, 'ben@example.com', 'write')
  become(ben)
  const parent = tempFolder('received')
  expect(await addFromLink(url, parent)).toMatchObject({ ok: true, path: join(parent, '海岸ガイド') })
  const other = tempFolder('received')
  expect(await installFromVault(address, other, { further: true })).toMatchObject({ path: join(other, '海岸ガイド') })
})

test('a clone cut short is set aside, and the same link carries on from it', async () => {
  const parent = tempFolder('cut')
  await cloud.rule({ path: '/v1/engine/pieces', drop: true })
  const cut = await addFromLink(shared.link, parent, { take: 'all' })
  expect(cut).toMatchObject({
    ok: false,
    code: 'stopped',
    aside: { path: expect.stringContaining(`partial-${shared.id}`) },
  })
  expect(projectsNow().projects.filter(({ path }) => path.startsWith(parent))).toEqual([])
  expect(partialDownloads()).toMatchObject([{ repository: shared.id }])
  await cloud.clear()
  const whole = await addFromLink(shared.link, parent, { take: 'all' })
  expect(whole.ok && filesIn(whole.path)).toEqual(Object.keys(FILES).sort())
  expect(await asked('/v1/engine/learn')).toHaveLength(1)
  expect(partialDownloads()).toEqual([])
  expect(readdirSync(parent)).toHaveLength(1)
})

test('a project cloned by its name carries on from where it was cut short, too', async () => {
  become(member(cloud, 'Cleo'))
  cloud.share(shared.id, 'cleo@example.com', 'read')
  const parent = tempFolder('cut')
  await cloud.rule({ path: '/v1/engine/pieces', drop: true })
  expect(await installFromVault('shared-notes', parent, { take: 'all' })).toMatchObject({ ok: false, code: 'stopped' })
  expect(partialDownloads()).toMatchObject([{ repository: shared.id }])
  await cloud.clear()
  const whole = await installFromVault('shared-notes', parent, { take: 'all' })
  expect(whole.ok && filesIn(whole.path)).toEqual(Object.keys(FILES).sort())
  expect([readdirSync(parent), partialDownloads()]).toEqual([['shared-notes'], []])
})

test('a project that is called like another one here gets a folder of its own', async () => {
  const dora = member(cloud, 'Dora')
  cloud.share(shared.id, 'dora@example.com', 'read')
  const { folder } = await hostedProject(cloud, dora, 'shared-notes', { 'own.txt': 'own' })
  become(dora)
  const copy = await installFromVault(shared.address, dirname(folder), { take: 'all' })
  expect(copy.ok && filesIn(copy.path)).toEqual(Object.keys(FILES).sort())
  expect(filesIn(folder)).toEqual(['own.txt'])
})

test('a project over the download limit comes without its files; one that has no room not at all', async () => {
  const parent = tempFolder('limited')
  downloadLimitSet(1000)
  // The clone is stopped once it has been weighed.
  const slowly = { path: '/v1/engine/learn', times: 1, delayMs: 5_000 }
  await cloud.rule(slowly)
  const limited = await addFromLink(shared.link, parent, { take: 'all' })
  expect(limited).toMatchObject({ ok: true, limited: { limit: 1000 } })
  expect(limited.ok && filesIn(limited.path)).toEqual([])
  process.env.VELLORAN_FREE_BYTES = '5000'
  await cloud.rule(slowly)
  try {
    const full = await addFromLink(shared.link, parent, { force: true })
    expect(full).toMatchObject({ ok: false, code: 'no_room', free: 5000 })
    expect(readdirSync(parent)).toHaveLength(1)
  } finally {
    delete process.env.VELLORAN_FREE_BYTES
  }
})

test('a link that now names another project does not leave the old one here', async () => {
  const other = await hostedProject(cloud, ann, 'Other', { 'other.txt': 'other\n' }, { publicLink: true })
  become(ben)
  rememberLink(shared.address, other.id)
  const parent = tempFolder('moved')
  const received = await addFromLink(shared.link, parent, { take: 'all' })
  expect(received.ok && repoIdOf(received.path)).toBe(shared.id)
  expect(readdirSync(parent)).toHaveLength(1)
  expect(projectsNow().projects.filter(({ path }) => path.startsWith(parent))).toHaveLength(1)
  expect(rememberedLink(shared.address)).toBe(shared.id)
})

test('links that lead nowhere say why, and no address that the rules refuse is called', async () => {
  const elsewhere = 'http://127.0.0.1.attacker.example/s/notes-abcdefghijkl'
  const cases: [string, object][] = [
    ['hello', { error: 'that does not look like a share link' }],
    [elsewhere, { error: expect.stringContaining("is not one of Velloran's hosts") }],
    ['vellorans://attacker.example/notes', { error: expect.stringContaining("is not one of Velloran's hosts") }],
    [shared.link.replace(/[^/]+$/, 'nothing-here'), { error: 'no project at that address' }],
  ]
  for (const [link, answer] of cases)
    expect(await addFromLink(link, tempFolder('no'))).toMatchObject({ ok: false, ...answer })
  process.env.VELLORAN_TOKEN = ''
  const signedOut = await addFromLink(shared.link, tempFolder('no'))
  expect(signedOut).toMatchObject({ ok: false, error: expect.stringContaining('sign in to clone a project') })
})

test('a project of the account is installed by its name, and further copies on request', async () => {
  become(ann)
  for (const name of ['shared-notes', 'Shared Notes', 'shared'])
    expect(await installFromVault(name)).toMatchObject({ ok: false, code: 'copy_here' })
  for (const name of ['nothing', 'share'])
    expect(await installFromVault(name)).toMatchObject({ error: expect.stringContaining('`quarn list`') })
  const parent = join(tempFolder('further'), 'work')
  const copy = await installFromVault('shared-notes', parent, { further: true, take: 'all', at: '1' })
  expect(copy).toMatchObject({ ok: true, further: true, branch: null })
  expect(copy.ok && existsSync(join(copy.path, 'a.txt'))).toBe(true)
  expect(projectsNow().projects.at(-1)).toMatchObject({ name: 'Shared Notes (work)', copyLabel: 'work' })
  // The installed copy may still be read in the background.
  await deleteFolder(join(parent, 'shared-notes'))
  const again = await installFromVault('shared-notes', parent, { further: true })
  expect(again).toMatchObject({ ok: false, error: expect.stringContaining('`quarn forget') })
  cloud.share(shared.id, 'ben@example.com', 'read')
  become(ben)
  const home = await installFromVault('shared-notes')
  expect(home).toMatchObject({ ok: false, code: 'copy_here' })
})
