import { appendFileSync, existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { type SharedCopy, sharedProject } from '../../../test/support/shared-project.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { shareLink } from '../cloud/share-links.ts'
import { saveNow } from '../copy/saves/asked-saves.ts'
import { slugFor } from '../projects/cloud-address.ts'
import { archiveHosted, archiveProject } from './download-archive.ts'

const cloud = await startCloud()
const FILES = Object.fromEntries(['a.txt', 'b/1.txt', 'b/2.txt'].map(path => [path, `${path}\n`.repeat(80_000)]))
let ann: SharedCopy
let link = ''

beforeAll(async () => {
  ;[ann] = await sharedProject(cloud, 'Linked', FILES, 'Ann')
  link = shareLink(slugFor(ann.root))
})

beforeEach(() => ann.does(() => cloud.clear()))

const seen = async (path: string) => (await cloud.requests()).filter(request => request.path.includes(path))
const fresh = (name: string) => join(tempFolder('archive'), name)

test('a save of a project is archived by its number', async () => {
  const out = fresh('notes.tar')
  const archived = await archiveProject(ann.root, { out, save: 'v1', format: 'tar' })
  expect(archived).toMatchObject({ ok: true, file: out, format: 'tar' })
  expect(readFileSync(out, 'latin1')).toContain('b/1.txt')
  expect(await archiveProject(ann.root, { out, save: 12 })).toEqual({
    ok: false,
    error: 'no save 12 on the branch this copy is on: `quarn log` lists them',
  })
  expect(await archiveProject(ann.root, { out: fresh('notes.zip') })).toMatchObject({
    ok: true,
  })
  const inside = await archiveProject(ann.root, { out: join(ann.root, 'x.zip') })
  expect(inside).toMatchObject({ error: expect.stringContaining("outside the project's folder") })
  ann.write('a.txt', 'newer')
  expect(await ann.does(root => saveNow(root, 'not sent'))).toMatchObject({ saved: true })
  expect(await archiveProject(ann.root, { out, save: 2 })).toMatchObject({
    error: 'save 2 is not in the cloud yet: push it first (`quarn push`)',
  })
})

test('an archive cut short is carried on from where it stopped, and is whole at the end', async () => {
  const [straight, cut] = [fresh('straight.tar'), fresh('cut.tar')]
  // The first one goes on once the other was refused.
  await cloud.rule({ path: '/archive/', delayMs: 60_000 })
  const both = [1, 2].map(() => archiveHosted(link, straight, { format: 'tar' }))
  await Promise.race(both)
  await cloud.goOn()
  const answers = (await Promise.all(both)).sort((a, b) => Number(b?.ok) - Number(a?.ok))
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
