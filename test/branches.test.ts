import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join, sep } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { beforeAll, expect, test, vi } from 'vitest'
import { settleSuperposition } from '../src/vault/copy/clashes/settle.ts'
import { textAtRevision } from '../src/vault/copy/files/file-at.ts'
import { deleteBranch } from '../src/vault/copy/moves/branch-delete.ts'
import { mergeBranch } from '../src/vault/copy/moves/branch-merge.ts'
import { switchBranch } from '../src/vault/copy/moves/branch-switch.ts'
import { syncNow } from '../src/vault/copy/moves/pull.ts'
import { type PushToOptions, pushTo } from '../src/vault/copy/moves/push-to-branch.ts'
import { saveNow } from '../src/vault/copy/saves/asked-saves.ts'
import { pushNow } from '../src/vault/copy/transfer/push-now.ts'
import { branchesOf, createBranch } from '../src/vault/history/branches.ts'
import { refreshIncoming } from '../src/vault/history/incoming.ts'
import { saveNamed } from '../src/vault/history/save-named.ts'
import { getHistoryWindow } from '../src/vault/read-verbs.ts'
import { startVault } from '../src/vault/start.ts'
import { projectSince } from '../src/vault/team/since.ts'
import { startCloud } from './support/cloud.ts'
import { RESIDENT_ENGINE } from './support/real-copy.ts'
import { type SharedCopy, sharedProject } from './support/shared-project.ts'

const cloud = await startCloud()
let ann: SharedCopy
let bob: SharedCopy

beforeAll(async () => {
  Object.assign(process.env, RESIDENT_ENGINE, { VELLORAN_MIN_FREE_BYTES: '0' })
  startVault()
  const files = { 'a.txt': 'a1', 'docs/b.txt': 'b1', 'docs/c.txt': 'c1' }
  ;[ann, bob] = await sharedProject(cloud, 'Plans', files, 'Ann', 'Bob')
})

const send = (branch: string, options?: PushToOptions) => ann.does(root => pushTo(root, branch, options))
const go = (copy: SharedCopy, branch: string) => copy.does(root => switchBranch(root, branch))

test('changes are saved onto a new branch, and undone in the copy when asked', async () => {
  for (const [path, text] of Object.entries({ 'a.txt': 'a2', 'docs/new.txt': 'new', 'docs/b.txt': 'b2' }))
    ann.write(path, text)
  const files = ['a.txt', 'docs/new.txt']
  const sent = { ok: true, branch: 'draft', created: true, files, number: 2, reverted: files }
  expect(await send('draft', { only: ['a.txt', 'docs/n*'], revert: true })).toMatchObject(sent)
  expect(['a.txt', 'docs/new.txt', 'docs/b.txt'].map(ann.read)).toEqual(['a1', null, 'b2'])
  expect(await go(bob, 'draft')).toEqual({ ok: true, branch: 'draft' })
  expect(['a.txt', 'docs/new.txt', 'docs/b.txt'].map(bob.read)).toEqual(['a2', 'new', 'b1'])
  expect(readdirSync(join(ann.userData, 'push-to'))).toEqual([])
  // Ann's copy has that branch only in the cloud.
  await ann.does(root => branchesOf(root, true))
  const { rows } = await ann.does(root => getHistoryWindow(root, 'all', 10))
  // Both may have been made in one second.
  const saves = Object.fromEntries(rows.map(({ branch, version, signature }) => [`${branch} ${version}`, signature]))
  expect(Object.keys(saves).sort()).toEqual(['draft 2', 'main 1'])
  expect(await ann.does(root => saveNamed(root, 'draft'))).toBe(saves['draft 2'])
})

test.skipIf(sep === '\\')('a file with a backslash in its name is sent like any other', async () => {
  const files = ['docs/o\\dd.txt']
  ann.write(files[0]!, 'odd')
  expect(await send('draft', { only: files, revert: true })).toMatchObject({ ok: true, files, reverted: files })
  expect(await bob.does(root => syncNow(root))).toMatchObject({ ok: true, changed: true })
  expect(bob.read(files[0]!)).toBe('odd')
})

test('an edit made while the save travels is not undone', async () => {
  const news = await ann.does(root => projectSince(root))
  rmSync(join(ann.root, 'docs/c.txt'))
  ann.write('docs/late.txt', 'sent')
  const going = send('draft', { message: 'more', revert: true })
  await vi.waitFor(() => expect(cloneText('docs/late.txt')).toBe('sent'), { timeout: 120_000, interval: 5 })
  ann.write('docs/late.txt', 'edited since')
  expect(await going).toMatchObject({
    ok: true,
    created: false,
    files: ['docs/b.txt', 'docs/late.txt', 'docs/c.txt'],
    reverted: ['docs/b.txt', 'docs/c.txt'],
  })
  expect(['docs/b.txt', 'docs/c.txt', 'docs/late.txt'].map(ann.read)).toEqual(['b1', 'c1', 'edited since'])
  // The team's board is closed to Bob, and the news that he goes on from were another branch's.
  const cursor = news.ok ? news.cursor : ''
  expect(await bob.does(root => projectSince(root, { cursor }))).toMatchObject({ saves: [{ message: 'more' }] })
  // Bob's branch got the files, one that it lacked and a deletion too.
  expect(await bob.does(root => syncNow(root))).toMatchObject({ ok: true, changed: true })
  expect(['docs/b.txt', 'docs/c.txt', 'docs/late.txt'].map(bob.read)).toEqual(['b2', null, 'sent'])
})

function cloneText(path: string): string | null {
  const folder = join(ann.userData, 'push-to')
  const [run] = readdirSync(folder)
  const file = join(folder, run ?? '', 'copy', path)
  return existsSync(file) ? readFileSync(file, 'utf8') : null
}

test.each([
  ['main', {}, 'same_branch'],
  ['draft', { only: ['../x'] }, 'bad_path'],
  ['draft', { only: ['none/'] }, 'not_changed'],
  ['draft', { only: ['a.txt', 'server.key'] }, 'never_shared'],
  ['draft', { only: ['docs/c.txt', 'docs/b.txt'], message: 'as on main' }, undefined],
  ['draft', { only: ['docs/c.txt', 'docs/b.txt'] }, 'nothing'],
] as const)('to %s with %j: %s', async (branch, options, code) => {
  ann.write('server.key', '-----BEGIN PRIVATE KEY-----\n')
  expect(await send(branch, options)).toMatchObject(code ? { ok: false, code } : { ok: true })
  expect(ann.read('server.key')).not.toBe(null)
})

test('a new branch has the whole project, also where a save waits here and others have sent some', async () => {
  const files = { 'a.txt': 'a1', 'docs/b.txt': 'b1', '.quarnignore': '*.secret\n' }
  const [amy, ben] = await sharedProject(cloud, 'Crossing', files, 'Amy', 'Ben')
  const save = (copy: SharedCopy, path: string) => {
    copy.write(path, `by ${copy.name}`)
    return copy.does(root => saveNow(root, path))
  }
  for (const path of ['b.txt', 'c.txt']) await save(ben, path)
  expect(await ben.does(pushNow)).toMatchObject({ ok: true })
  await save(amy, 'd.txt')
  await amy.does(root => refreshIncoming(root))
  amy.write('a.txt', 'a2')
  const sent = await amy.does(root => pushTo(root, 'draft'))
  expect(sent).toMatchObject({ ok: true, created: true, files: ['a.txt'] })
  expect(await go(ben, 'draft')).toMatchObject({ ok: true })
  expect(['a.txt', 'docs/b.txt', '.quarnignore'].map(ben.read)).toEqual([
    'a2',
    'b1',
    expect.stringContaining('*.secret'),
  ])

  await amy.does(root => createBranch(root, 'own'))
  expect(await go(amy, 'own')).toMatchObject({ ok: true })
  await save(amy, 'e.txt')
  amy.write('a.txt', 'a3')
  const error = expect.stringContaining('own was not sent yet: push it first')
  expect(await amy.does(root => pushTo(root, 'other'))).toEqual({ ok: false, error })
})

test('a cloud that has just gone away is told of as a refusal', async () => {
  await cloud.rule({ path: '/branches', drop: true })
  const away = { ok: false, error: expect.stringContaining('cannot be reached') }
  expect(await send('draft', { only: ['a.txt'] })).toMatchObject(away)
  await cloud.clear()
})

test('a branch is deleted on the vault and here, but not the one the copy is on, nor the default one', async () => {
  const drop = (copy: SharedCopy, branch: string) => copy.does(root => deleteBranch(root, branch))
  expect(await drop(bob, 'draft')).toMatchObject({ ok: false, code: 'current' })
  expect(await drop(bob, 'main')).toMatchObject({ ok: false, code: 'default', vault: false })
  const listed = async (vault: boolean) => (await ann.does(root => branchesOf(root, vault))).branches
  expect(await listed(true)).toContainEqual(expect.objectContaining({ name: 'draft' }))
  expect(await drop(ann, 'draft')).toEqual({ ok: true, branch: 'draft', vault: true })
  expect(await listed(false)).not.toContainEqual(expect.objectContaining({ name: 'draft' }))
  expect(await go(bob, 'main')).toMatchObject({ ok: true })
  expect(await drop(bob, 'draft')).toEqual({ ok: true, branch: 'draft', vault: false })
  expect(await drop(bob, 'draft')).toMatchObject({ ok: false, error: expect.stringContaining('not found') })
  expect(await go(ann, 'draft')).toEqual({ ok: false, error: 'no version called draft' })
})

test('a branch that is deleted while a save of it is on its way stays deleted', async () => {
  expect(await ann.does(root => createBranch(root, 'gone'))).toMatchObject({ ok: true })
  expect(await go(ann, 'gone')).toMatchObject({ ok: true })
  for (const text of ['sent', 'on its way']) {
    ann.write('gone.txt', text)
    expect(await ann.does(root => saveNow(root))).toMatchObject({ saved: true })
    if (text === 'sent') expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  }
  await cloud.clear()
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  const pushing = ann.does(pushNow)
  await cloud.pushHeld()
  expect(await go(ann, 'main')).toMatchObject({ ok: true })
  const deleting = ann.does(root => deleteBranch(root, 'gone'))
  await wait(500)
  await cloud.goOn()
  expect([await pushing, await deleting]).toMatchObject([{ ok: true }, { ok: true, vault: true }])
  const { branches } = await ann.does(root => branchesOf(root, true))
  expect(branches.map(({ name }) => name)).not.toContain('gone')
})

test('a branch to which its person goes while its deletion waits for what is being sent stays', async () => {
  expect(await ann.does(root => createBranch(root, 'taken'))).toMatchObject({ ok: true })
  ann.write('on-main.txt', 'on its way')
  expect(await ann.does(root => saveNow(root))).toMatchObject({ saved: true })
  await cloud.clear()
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  const pushing = ann.does(pushNow)
  await cloud.pushHeld()
  const deleting = ann.does(root => deleteBranch(root, 'taken'))
  await wait(500)
  expect(await go(ann, 'taken')).toMatchObject({ ok: true })
  await cloud.goOn()
  expect([await pushing, await deleting]).toMatchObject([{ ok: true }, { ok: false, code: 'current' }])
  expect(await go(ann, 'main')).toMatchObject({ ok: true })
})

test('a branch that began on saves which clash with the vault goes there after the branch it began on', async () => {
  const save = (copy: SharedCopy, text: string) =>
    copy.does(async root => {
      copy.write('a.txt', text)
      expect(await saveNow(root, text)).toMatchObject({ ok: true, saved: true })
      return pushNow(root)
    })
  await go(ann, 'main')
  await go(bob, 'main')
  await bob.does(root => syncNow(root))
  expect(await save(bob, 'his')).toMatchObject({ ok: true })
  ann.write('a.txt', 'hers')
  await ann.does(root => saveNow(root, 'hers'))
  await ann.does(root => createBranch(root, 'later'))
  await go(ann, 'later')
  const error = expect.stringMatching(/^This branch began on saves that clash with the vault: .* push this\.$/)
  expect(await save(ann, 'hers, later')).toMatchObject({ ok: false, error })
  await go(ann, 'main')
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  await go(ann, 'later')
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
})

test('a branch that began on one deleted since goes to the vault without it', async () => {
  ann.write('a.txt', 'never sent')
  await ann.does(root => saveNow(root, 'never sent'))
  await ann.does(root => createBranch(root, 'last'))
  await go(ann, 'last')
  expect(await ann.does(root => deleteBranch(root, 'later'))).toEqual({ ok: true, branch: 'later', vault: true })
  expect(await ann.does(pushNow)).toMatchObject({ ok: true, changed: true })
  const { branches } = await bob.does(root => branchesOf(root, true))
  expect(branches.map(({ name }) => name).sort()).toEqual(['last', 'main'])
})

test('work on a branch that somebody deleted is sent also where it clashes with what they deleted', async () => {
  await go(bob, 'main')
  await go(ann, 'last')
  bob.write('a.txt', 'his, deleted')
  expect(await bob.does(root => pushTo(root, 'last', { only: ['a.txt'], revert: true }))).toMatchObject({ ok: true })
  expect(await bob.does(root => deleteBranch(root, 'last'))).toMatchObject({ ok: true, vault: true })
  ann.write('a.txt', 'hers, kept')
  await ann.does(root => saveNow(root, 'hers'))
  expect(await ann.does(pushNow)).toMatchObject({ ok: true, changed: true })
  expect(ann.read('a.txt')).toBe('hers, kept')
  expect(await ann.does(root => settleSuperposition(root, ['a.txt'], 'mine'))).toMatchObject({ ok: true })
  expect(await go(bob, 'last')).toMatchObject({ ok: true })
  expect(bob.read('a.txt')).toBe('hers, kept')
  await go(bob, 'main')
})

test('a branch that somebody else has just sent is merged without being listed first', async () => {
  await ann.does(root => createBranch(root, 'fresh'))
  await go(ann, 'fresh')
  ann.write('fresh.txt', 'fresh')
  await ann.does(root => saveNow(root, 'fresh'))
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  expect(await bob.does(root => mergeBranch(root, 'fresh'))).toMatchObject({ ok: true, target: 'main' })
  expect(bob.read('fresh.txt')).toBe('fresh')
  expect(await bob.does(root => mergeBranch(root, 'none'))).toEqual({ ok: false, error: 'no version called none' })
})

test('a file that became a folder, and one that was a folder, goes onto another branch', async () => {
  const [copy] = await sharedProject(cloud, 'Turned', { plan: 'a file', 'parts/a': 'in a folder' }, 'Ann')
  for (const path of ['plan', 'parts']) rmSync(join(copy.root, path), { recursive: true })
  copy.write('plan/page', 'in a folder')
  copy.write('parts', 'a file')
  expect(await copy.does(root => pushTo(root, 'turned'))).toMatchObject({ ok: true })
  expect(await copy.does(root => textAtRevision(root, 'plan', '1'))).toBe('a file')
  const turned = await copy.does(root => switchBranch(root, 'turned'))
  expect([turned, copy.read('plan/page'), copy.read('parts')]).toMatchObject([{ ok: true }, 'in a folder', 'a file'])
  await copy.does(root => switchBranch(root, 'main'))
  copy.write('plan', 'a file again')
  const error = 'plan is a file here and a folder on turned: rename it here, then ask again'
  expect(await copy.does(root => pushTo(root, 'turned', { only: ['plan'] }))).toEqual({ ok: false, error })
})
