import { beforeAll, beforeEach, expect, test } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { type SharedCopy, sharedProject } from '../../../test/support/shared-project.ts'
import { commitChangedFiles, fileAtRevisionRemote } from '../history/files-at-saves/files-in-cloud.ts'
import { slugFor } from '../projects/cloud-address.ts'
import { repoIdOf } from '../projects/repo-id.ts'
import { setVisibility } from '../publishing/visibility.ts'
import { resolveHostedAddress } from './resolve-address.ts'
import { parseShareUrl, resetForTests as resetScopes, shareLink, webLinkRefusal } from './share-links.ts'
import { fetchShareTree, publishHosted } from './share-listing.ts'

const cloud = await startCloud()
const FILES = Object.fromEntries(
  ['a.txt', 'b/1.txt', 'b/2.txt', 'b/c/3.txt', 'b/c/4.txt', 'd/5.txt'].map(path => [path, `${path}\n`.repeat(40_000)]),
)
let ann: SharedCopy
let link = ''
let id = ''

beforeAll(async () => {
  ;[ann] = await sharedProject(cloud, 'Linked', FILES, 'Ann')
  link = shareLink(slugFor(ann.root))
  id = repoIdOf(ann.root)!
})

beforeEach(async () => {
  await ann.does(() => cloud.clear())
  resetScopes()
})

const seen = async (path: string) => (await cloud.requests()).filter(request => request.path.includes(path))

test('a public link is read as anybody reads it, a private one with its own token, renewed once', async () => {
  expect(await fetchShareTree(link)).toMatchObject({ ok: true, count: 8, requests: 1 })
  expect((await seen('index.json'))[0]?.headers).not.toHaveProperty('authorization')
  expect((await seen('index.json'))[0]?.headers).not.toHaveProperty('x-velloran-client')
  await setVisibility(ann.root, 'private')
  resetScopes()
  await cloud.clear()
  await cloud.rule({ path: 'index.json', times: 1, status: 401, json: { code: 'token_stale' } })
  expect(await fetchShareTree(link)).toMatchObject({ ok: true })
  const [first, second] = (await seen('index.json')).map(({ headers }) => headers.authorization)
  expect(first).toMatch(/^Bearer /)
  expect(second).toMatch(/^Bearer /)
  expect(second).not.toBe(first)
  await setVisibility(ann.root, 'public')
})

test('a project too big for one answer is listed folder by folder, as far as the limit allows', async () => {
  await cloud.switches({ listingMost: 3 })
  const tree = await fetchShareTree(link)
  const paths = tree.ok ? tree.index.files.map(({ path }) => path) : []
  expect(paths.filter(path => path in FILES)).toEqual(Object.keys(FILES).sort())
  expect(tree).toMatchObject({ count: 8 })
  expect(await fetchShareTree(link, undefined, { maxRequests: 3 })).toMatchObject({
    ok: true,
    partial: true,
    count: null,
  })
})

test('what a link lists that is no file is left out', async () => {
  const files = [null, 'a', { path: 5 }, { path: 'a.txt', size: 1 }]
  await cloud.rule({ path: 'index.json', status: 200, json: { ok: true, files } })
  expect(await fetchShareTree(link)).toMatchObject({ count: 1, index: { files: [files[3]] } })
})

test('a link that lags behind a publish is read again', async () => {
  await cloud.rule({ path: 'index.json', times: 1, status: 200, json: { ok: true, files: [], version: 1 } })
  const served = await publishHosted(slugFor(ann.root), { version: 2, waits: [1, 1] })
  expect(served).toMatchObject({ ok: true, url: link })
  expect((await seen('index.json')).length).toBeGreaterThan(1)
  await cloud.rule({ path: 'index.json', status: 404, json: {} })
  expect(await publishHosted(slugFor(ann.root), { waits: [1] })).toMatchObject({
    error: expect.stringContaining('main has no save on the vault yet'),
  })
})

test('only the cloud itself says that a project was deleted', async () => {
  await cloud.rule({ path: '/r/', times: 1, status: 410, html: '<h1>Gone</h1>' })
  await cloud.rule({ path: '/r/', times: 1, status: 410, json: { ok: false, restore_until: 2 } })
  expect(await resolveHostedAddress(slugFor(ann.root))).toMatchObject({ ok: false, code: 'offline' })
  expect(await resolveHostedAddress(slugFor(ann.root))).toMatchObject({ code: 'deleted', restoreUntil: 2000 })
})

test.each([
  [`${cloud.origin.toUpperCase()}/S/My-Notes/?x=1#y`, { origin: 'share site', slug: 'My-Notes' }],
  [`${cloud.origin}/f/notes`, { origin: 'share site', slug: 'notes' }],
  [`${cloud.origin}/p/notes`, null],
  // Whatever else listens on this machine.
  ['http://127.0.0.1:1/f/notes', null],
  ['https://me@share.velloran.example/s/notes', null],
  ['https://attacker.example/s/notes', null],
])('%s as a share link', (given, parsed) => {
  const share = parseShareUrl(given)
  expect(share && { ...share, origin: share.origin === cloud.origin ? 'share site' : share.origin }).toEqual(parsed)
})

test('a link to a stranger is refused in words', () => {
  expect(webLinkRefusal('https://attacker.example/s/notes')).toBe(
    "that link cannot be opened: attacker.example is not one of Velloran's hosts: this build talks only to them",
  )
})

test('what a save changed, and a file in it, are read from the cloud by the project id', async () => {
  const changed = await commitChangedFiles(id, 1)
  expect(changed.ok && changed.files).toContainEqual({ path: 'a.txt', change: 'A' })
  const file = await fileAtRevisionRemote(id, 1, 'd/5.txt')
  expect(file.ok && new TextDecoder().decode(file.bytes)).toBe(FILES['d/5.txt'])
  expect(await fileAtRevisionRemote(id, 77, 'a.txt')).toMatchObject({
    error: 'the vault does not have this save (404)',
  })
  await cloud.rule({ path: '/changed', times: 1, status: 503, json: {} })
  expect(await commitChangedFiles(id, 1)).toMatchObject({ ok: true })
})
