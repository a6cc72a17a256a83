import { appendFileSync, existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { type SharedCopy, sharedProject } from '../../../test/support/shared-project.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { commitChangedFiles, fileAtRevisionRemote } from '../history/files-at-saves/files-in-cloud.ts'
import { slugFor } from '../projects/cloud-address.ts'
import { repoIdOf } from '../projects/repo-id.ts'
import { archiveHosted } from '../publishing/archive-project.ts'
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
  ;[ann] = (await sharedProject(cloud, 'Linked', FILES, 'Ann')) as [SharedCopy]
  link = shareLink(slugFor(ann.root))
  id = repoIdOf(ann.root)!
})

beforeEach(async () => {
  await ann.does(() => cloud.clear())
  resetScopes()
})

const seen = async (path: string) => (await cloud.requests()).filter(request => request.path.includes(path))
const fresh = (name: string) => join(tempFolder('archive'), name)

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

test('an archive cut short is carried on from where it stopped, and is whole at the end', async () => {
  const [straight, cut] = [fresh('straight.tar'), fresh('cut.tar')]
  const [first, second] = [1, 2].map(() => archiveHosted(link, straight, { format: 'tar' }))
  const answers = [await first, await second].sort((a, b) => Number(b?.ok) - Number(a?.ok))
  expect(answers).toMatchObject([{ ok: true, resumed: false }, { error: `${straight} is being downloaded already` }])
  await cloud.switches({ archivePlanning: 1 })
  await cloud.rule({ path: '/archive/', times: 2, cutAfter: 900_000 })
  const planning = vi.fn()
  const answer = await archiveHosted(link, cut, { format: 'tar', onPlanning: planning })
  expect(answer).toMatchObject({ ok: true, resumed: true })
  expect(planning).toHaveBeenCalledOnce()
  expect(readFileSync(cut).equals(readFileSync(straight))).toBe(true)
  expect(existsSync(`${cut}.part.json`)).toBe(false)
})

test('an archive that changed, or answers another range, is never taken for the one begun', async () => {
  const [out, whole] = [fresh('a.tar'), fresh('whole.tar')]
  expect(await archiveHosted(link, whole, { format: 'tar' })).toMatchObject({ ok: true })
  const carryOn = () => archiveHosted(link, out, { format: 'tar' })
  for (const headers of [{ 'content-range': 'bytes 0-9/10' }, { etag: '"another edition"' }]) {
    await cloud.clear()
    await cloud.rule({ path: '/archive/', times: 1, cutAfter: 900_000 })
    await cloud.rule({ path: '/archive/', headers })
    expect(await carryOn()).toMatchObject({ ok: false, error: expect.stringContaining('different range') })
    expect([existsSync(out), existsSync(`${out}.part`)]).toEqual([false, false])
  }
  await cloud.clear()
  await cloud.rule({ path: '/archive/', times: 1, cutAfter: 900_000 })
  await cloud.rule({ path: '/archive/', cutAfter: 0 })
  expect(await carryOn()).toMatchObject({ ok: false, error: expect.stringContaining('run it again to pick up') })
  await cloud.clear()
  // As a power cut may leave it.
  appendFileSync(`${out}.part`, Buffer.alloc(70_000))
  expect(await carryOn()).toMatchObject({ ok: true, resumed: true })
  expect(readFileSync(out).equals(readFileSync(whole))).toBe(true)
})

test('only the cloud itself says that a project was deleted', async () => {
  await cloud.rule({ path: '/r/', times: 1, status: 410, html: '<h1>Gone</h1>' })
  await cloud.rule({ path: '/r/', times: 1, status: 410, json: { ok: false, restore_until: 2 } })
  expect(await resolveHostedAddress(slugFor(ann.root))).toMatchObject({ ok: false, code: 'offline' })
  expect(await resolveHostedAddress(slugFor(ann.root))).toMatchObject({ code: 'deleted', restoreUntil: 2000 })
})

test('an archive that always begins anew and never ends is given up', async () => {
  await cloud.rule({ path: '/archive/', cutAfter: 900_000, headers: { etag: '' } })
  const answer = await archiveHosted(link, fresh('endless.tar'), { format: 'tar' })
  expect(answer).toMatchObject({ ok: false, error: expect.stringContaining('run it again to pick up') })
})

test('an archive that goes on past its planned size is left there', async () => {
  const plan = await fetch(`${cloud.origin}/f/${slugFor(ann.root)}/.vault/zip.json`)
  const { tar } = (await plan.json()) as { tar: { url: string } }
  await cloud.rule({ path: 'zip.json', json: { ok: true, tar: { ...tar, total: 9 } }, status: 200 })
  const out = fresh('longer.tar')
  expect(await archiveHosted(link, out, { format: 'tar' })).toMatchObject({ ok: false })
  expect([existsSync(out), statSync(`${out}.part`).size < 500_000]).toEqual([false, true])
})

test('an archive is read from the link itself, whatever address its plan names', async () => {
  const url = 'https://attacker.example//attacker.example/archive.zip'
  await cloud.rule({ path: 'zip.json', json: { ok: true, url, total: 9 }, status: 200 })
  expect(await archiveHosted(link, fresh('elsewhere.zip'))).toMatchObject({ ok: false })
  expect(await seen('archive.zip')).toHaveLength(1)
})

test.each([
  ['v1', { ok: true }],
  ['99', { ok: false, error: expect.stringContaining("is not among this link's newest saves") }],
  ['12 monkeys', { ok: false, error: expect.stringContaining('no save named 12 monkeys') }],
  ['vabcdef', { ok: false, code: 'not_found' }],
])('the archive of save %s', async (save, answer) => {
  expect(await archiveHosted(link, fresh('save.zip'), { save })).toMatchObject(answer)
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
