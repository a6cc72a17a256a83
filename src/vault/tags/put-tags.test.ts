import { renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { writeAt } from '../../../test/support/folder-with.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { RESIDENT_ENGINE } from '../../../test/support/real-copy.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { clearVaultJwt } from '../cloud/vault-tokens.ts'
import { switchBranch } from '../copy/moves/branch-switch.ts'
import { saveNow } from '../copy/saves/asked-saves.ts'
import { pushNow } from '../copy/transfer/push-now.ts'
import { createBranch } from '../history/branches.ts'
import { startVault } from '../start.ts'
import { projectSaveTags, setProjectTags } from './put-tags.ts'
import {
  filterProjectTags,
  pathTags,
  projectHiddenTags,
  projectParentCounts,
  projectTagCounts,
  projectTagMarks,
  resetForTests,
  TAGS_FRESH_MS,
} from './read-tags.ts'
import { takeRefusedCalls } from './refused-tags.ts'
import { changeCopy, readCopy } from './tag-copy.ts'
import { fileIdsAt } from './tag-link.ts'
import { sendWaitingTags } from './tag-outbox.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
let root = ''

beforeAll(async () => {
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
  root = (await hostedProject(cloud, ann, 'Words', { 'a.txt': 'a', 'docs/b.txt': 'b' })).folder
})
beforeEach(cloud.clear)

test('a stale token is replaced, and a reading that lags behind does not undo what was written', async () => {
  await cloud.switches({ staleTokens: { times: 1, changed: true, retryAfterS: 0 }, tagsLag: 1 })
  expect(await setProjectTags(root, ['a.txt'], ['lag'], [])).toMatchObject({ ok: true, changed: 1 })
  const found = await filterProjectTags(root, { all: ['lag'] }, { fresh: true })
  const file = { path: 'a.txt', tags: ['lag'], id: expect.any(String) }
  expect(found).toEqual({ ok: true, answer: { files: [file], folders: [], elsewhere: 0 } })
})

test('the words of others steer no terminal, whichever way they are read', async () => {
  const before = readCopy(root)
  const folders = [{ path: 'docs', tags: ['\u001b[2Jwiped'] }]
  changeCopy(root, copy => ({ ...copy!, fetchedAt: Date.now(), folders }))
  for (const read of [projectTagCounts, projectParentCounts, projectTagMarks]) {
    const said = JSON.stringify(await read(root))
    expect(said).toContain('wiped')
    expect(said).not.toContain('u001b')
  }
  changeCopy(root, () => before)
})

test('a vault that does not answer is asked once a minute, unless the answer must be fresh', async () => {
  const age = () => Date.now() - readCopy(root)!.fetchedAt
  changeCopy(root, copy => ({ ...copy!, fetchedAt: 1 }))
  resetForTests()
  await cloud.rule({ path: '/tags', times: 1, status: 500, json: { message: 'busy' } })
  for (const _ of ['failed', 'not asked']) {
    expect(await pathTags(root, 'a.txt')).toMatchObject({ ok: true, kind: 'file' })
    expect(age()).toBeGreaterThan(TAGS_FRESH_MS)
  }
  await filterProjectTags(root, {}, { fresh: true })
  expect(age()).toBeLessThan(TAGS_FRESH_MS)
})

test('a change waits for a busy vault, also while nobody is signed in, who is told so', async () => {
  await cloud.rule({ path: '/tags', times: 2, status: 500 })
  expect(await setProjectTags(root, ['docs'], ['busy'], [])).toMatchObject({ ok: true, queued: true })
  const { VELLORAN_TOKEN } = process.env
  process.env.VELLORAN_TOKEN = ''
  const refused = await setProjectTags(root, ['docs'], ['mine'], [])
  process.env.VELLORAN_TOKEN = VELLORAN_TOKEN
  expect(refused).toMatchObject({ ok: false, error: 'sign in first' })
  expect(await sendWaitingTags(root)).toMatchObject({ sent: 1, left: 0, refused: [] })
})

test('away from the cloud for longer than a token lives, words follow a moved file, wait, and land', async () => {
  await cloud.kill()
  clearVaultJwt()
  const away = await setProjectTags(root, ['docs'], ['later'], [], { expires: '2d' })
  expect(away).toMatchObject({ ok: true, changed: 0, queued: true, expiresIn: 172_800_000 })
  expect(await pathTags(root, 'a.txt')).toMatchObject({ ok: true, kind: 'file' })
  renameSync(`${root}/a.txt`, `${root}/moved.txt`)
  expect(await saveNow(root, 'moved')).toMatchObject({ saved: true })
  expect(await pathTags(root, 'moved.txt')).toMatchObject({ kind: 'file', tags: ['lag'] })
  expect(await pathTags(root, 'a.txt')).toMatchObject({ kind: null })
  renameSync(`${root}/moved.txt`, `${root}/a.txt`)
  expect(await saveNow(root, 'moved back')).toMatchObject({ saved: true })
  await cloud.start()
  expect(await sendWaitingTags(root)).toMatchObject({ ok: true, sent: 1, left: 0, offline: false })
  await filterProjectTags(root, {}, { fresh: true })
  expect(await pathTags(root, 'docs')).toMatchObject({ kind: 'folder', parented: [{ tags: ['later'] }] })
  await setProjectTags(root, ['docs'], [], [], { clear: true })
  expect(await projectHiddenTags(root)).toMatchObject({ hidden: [{ kind: 'folder', path: 'docs', tags: ['later'] }] })
})

test.each([
  [{}, { parents: ['ai', 'helper'], source: 'detected' }],
  [{ parents: [] }, {}],
  [{ clear: true }, {}],
])('the words of an AI agent that says %j are filed under %j', async (options, filed) => {
  process.env.AI_AGENT = 'helper'
  const set = await setProjectTags(root, ['a.txt'], ['seen'], [], options)
  delete process.env.AI_AGENT
  expect(set).toEqual({ ok: true, changed: 1, items: [expect.anything()], missing: [], ...filed })
})

test('on a branch that the vault does not know, only files that its default branch has too are tagged', async () => {
  expect(await createBranch(root, 'draft')).toMatchObject({ ok: true })
  expect(await switchBranch(root, 'draft')).toMatchObject({ ok: true })
  writeAt(`${root}/new.txt`, 'new')
  expect(await saveNow(root, 'a file of the branch')).toMatchObject({ saved: true })
  const set = await setProjectTags(root, ['a.txt', 'new.txt'], ['both'], [])
  expect(set).toMatchObject({ ok: true, changed: 1, missing: ['new.txt'] })
  expect(set).toMatchObject({ note: expect.stringContaining('this branch is not on the vault') })
  expect(await projectSaveTags(root, ['2'], ['mine'], [])).toMatchObject({
    ok: true,
    tagged: [],
    missing: [expect.stringMatching(/^\w{64}$/)],
  })
})

test('a file of the branch does not tag the one of its name on main', async () => {
  rmSync(`${root}/docs/b.txt`)
  expect(await saveNow(root, 'gone')).toMatchObject({ saved: true })
  writeAt(`${root}/docs/b.txt`, 'quite another')
  expect(await saveNow(root, 'another')).toMatchObject({ saved: true })
  expect(await setProjectTags(root, ['docs/b.txt'], ['which'], [])).toMatchObject({ missing: ['docs/b.txt'] })
})

test.each([
  [['a.txt'], { set: ['done'] }, '"done" is not key:value'],
  [['a.txt'], { expires: '30s' }, '"30s" is not a time a tag can last'],
  [['a.txt'], { expires: 1.5 }, '"1.5" is not a time a tag can last'],
])('%j with %j is refused before anything is sent', async (paths, options, words) => {
  expect(await setProjectTags(root, paths, [], [], options)).toMatchObject({
    ok: false,
    error: expect.stringContaining(words),
  })
  expect(await setProjectTags(tempFolder('plain'), paths, ['x'], [])).toMatchObject({
    error: 'tags live on a hosted project: push it first (`quarn push`)',
  })
})

test('a path that the vault names cannot ask the engine for another file', async () => {
  const ids = await fileIdsAt(root, ['a.txt', 'x\ndocs/b.txt', '../a.txt', '/etc/passwd', ''])
  expect([...ids.keys()]).toEqual(['a.txt'])
})

test('words on a new file wait for its save, and are told as waiting', async () => {
  expect(await switchBranch(root, 'main')).toMatchObject({ ok: true })
  writeAt(`${root}/fresh.txt`, 'fresh')
  expect(await saveNow(root, 'a new file')).toMatchObject({ saved: true })
  await cloud.rule({ path: '/tags', times: 2, status: 503 })
  expect(await setProjectTags(root, ['fresh.txt'], ['fresh'], [])).toMatchObject({ ok: true, queued: true })
  expect(await sendWaitingTags(root)).toMatchObject({ sent: 0, left: 1 })
  expect(await pushNow(root)).toMatchObject({ ok: true })
  expect(await sendWaitingTags(root)).toMatchObject({ sent: 1, left: 0 })
  expect(await pathTags(root, 'fresh.txt')).toMatchObject({ tags: ['fresh'] })
})

test('an answer about something else takes no words away', async () => {
  await setProjectTags(root, ['a.txt'], ['stays'], [])
  changeCopy(root, copy => ({ ...copy!, writtenAt: 0 }))
  await cloud.rule({ path: '/tags', times: 1, status: 200, json: { message: 'back soon' } })
  await filterProjectTags(root, {}, { fresh: true })
  expect(await filterProjectTags(root, { all: ['stays'] })).toMatchObject({ answer: { files: [{ path: 'a.txt' }] } })
})

test('words that waited reach their file where it was renamed meanwhile, and no other in its place', async () => {
  await cloud.rule({ path: '/tags', status: 500 })
  writeAt(join(root, 'docs/before.txt'), 'a text to know it by')
  writeAt(join(root, 'docs/replaced.txt'), 'replaced')
  writeAt(join(root, 'docs/gone.txt'), 'gone')
  await saveNow(root)
  await pushNow(root)
  const paths = ['before', 'replaced', 'gone'].map(name => `docs/${name}.txt`)
  expect(await setProjectTags(root, paths, ['waited'], [])).toMatchObject({ ok: true, queued: true })
  renameSync(join(root, 'docs/before.txt'), join(root, 'docs/after.txt'))
  for (const path of paths.slice(1)) rmSync(join(root, path))
  await saveNow(root)
  writeAt(join(root, 'docs/replaced.txt'), 'another file, too')
  writeAt(join(root, 'docs/before.txt'), 'another file')
  await saveNow(root)
  await pushNow(root)
  await cloud.clear()
  await sendWaitingTags(root)
  const found = await filterProjectTags(root, { all: ['waited'] }, { fresh: true })
  expect(found).toMatchObject({ ok: true, answer: { files: [{ path: 'docs/after.txt' }] } })
  expect(takeRefusedCalls(root)).toContainEqual(
    expect.objectContaining({ paths: ['docs/gone.txt'], error: 'deleted meanwhile' }),
  )
})
