import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../test/support/real-copy.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { KEPT_OFF_WORDS } from '../cloud/no-cloud-words.ts'
import { clearVaultJwt } from '../cloud/vault-tokens.ts'
import { switchBranch } from '../copy/moves/branch-switch.ts'
import { pinOf } from '../copy/moves/pull.ts'
import { neverShareVerdict } from '../copy/saves/commit/never-share-verdict.ts'
import { resetForTests as forgetMemos } from '../engine/copy-memos.ts'
import { kelm } from '../engine/kelm.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { goneOnVault } from '../projects/gone-on-vault.ts'
import { loadProjects, saveProjects } from '../projects/projects-file.ts'
import { markUnpushed } from '../projects/push-records.ts'
import { resetForTests as forgetReachability } from '../projects/wait-for-cloud.ts'
import { runtime } from '../turns/runtime.ts'
import { branchesOf } from './branches.ts'
import { projectFreshness } from './cloud-status.ts'
import { fileHistoryQuiet } from './files-at-saves/file-history.ts'
import { getHistoryQuiet, historyPageQuiet } from './history.ts'
import { refreshIncoming } from './incoming.ts'
import { outgoing, unsentRange } from './outgoing.ts'
import { saveAt, saveSignature } from './save-named.ts'
import { savesHeld } from './saves-here.ts'

// One account with two copies of one project: what the one pushes is news for the other.
const cloud = await startCloud()
const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, ...cloud.env, ...cloud.account('ann').env } })

const address = `${cloud.env.VELLORAN_VAULT_URL}/site-0123456789ab`
const desk = realCopy(ann, 'site', address)
const laptop = join(tempFolder('laptop'), 'site')
const phone = join(tempFolder('phone'), 'site')

async function online(folder: string, ...args: string[]): Promise<string> {
  const run = await kelm(folder, args)
  expect(run).toMatchObject({ ok: true, out: expect.anything() })
  return run.out
}

async function saveIn(folder: string, message: string): Promise<string> {
  writeFileSync(join(folder, `${message}.txt`), message)
  await online(folder, 'stage', '.', '--scan')
  const out = await online(folder, 'commit', message)
  return /Signature : (\w+)/.exec(out)?.[1] ?? ''
}

beforeAll(async () => {
  desk.save('first', { 'a.txt': 'a' })
  await online(tempFolder('register'), 'repository', 'create', address, '--id', repoIdAt(desk.root)!)
  await online(desk.root, 'push')
  for (const copy of [laptop, phone]) await online(tempFolder('any'), 'clone', address, copy)
  expect(existsSync(join(laptop, 'a.txt'))).toBe(true)
  const file = loadProjects()
  file.projects.push({ path: laptop, name: 'site 2', addedAt: 1 })
  for (const record of file.projects) record.vaultAt = 1
  saveProjects(file)
})
beforeEach(forgetMemos)

test('a copy that holds what the vault holds is up to date', async () => {
  expect(await projectFreshness(desk.root)).toMatchObject({ state: 'up-to-date', behind: 0, ahead: 0, branch: 'main' })
  expect(await refreshIncoming(desk.root)).toMatchObject({ ok: true, incoming: [] })
})

test('a copy that goes to another cloud is not compared with the one in use', async () => {
  const config = join(laptop, '.quarn', 'config.toml')
  const ours = readFileSync(config, 'utf8')
  writeFileSync(config, ours.replace(/127\.0\.0\.1:\d+/, '127.0.0.1:9'))
  expect(await projectFreshness(laptop)).toMatchObject({ state: 'failed', error: KEPT_OFF_WORDS })
  writeFileSync(config, ours)
  expect(await projectFreshness(laptop)).toMatchObject({ state: 'up-to-date' })
})

test('a cloud that answered a moment ago and is gone now is told as away', async () => {
  await projectFreshness(desk.root)
  await cloud.kill()
  expect(await projectFreshness(desk.root)).toMatchObject({ state: 'offline' })
  await cloud.start()
  forgetReachability()
})

test.each([200, 403, 404])(
  'a web page of somebody in between says nothing of the project, also with %i',
  async status => {
    clearVaultJwt()
    // Only a 403 is to meet somebody who has no token yet.
    if (status !== 403) await projectFreshness(desk.root)
    await cloud.rule({ status, html: '<h1>Welcome to the hotel</h1>' })
    expect(await projectFreshness(desk.root)).toMatchObject({ state: 'failed', behind: 0, ahead: 0 })
    expect(await goneOnVault(desk.root)).toBe(false)
    expect(loadProjects().projects.filter(({ remoteGoneAt }) => remoteGoneAt)).toEqual([])
    await cloud.clear()
  },
)

test('a project that was taken down says why', async () => {
  const project = repoIdAt(desk.root)!
  for (const [sentence, found] of [
    ['after a complaint', { state: 'failed', error: 'after a complaint' }],
    ['', { state: 'up-to-date' }],
  ] as const) {
    await cloud.change('take-down', { project, sentence })
    expect(await projectFreshness(desk.root)).toMatchObject(found)
    clearVaultJwt()
  }
})

test('saves pushed from another copy are incoming, and a sync is pinned only to an older one', async () => {
  const second = await saveIn(laptop, 'second')
  const third = await saveIn(laptop, 'third')
  await online(laptop, 'push')
  const answer = await refreshIncoming(desk.root)
  expect(answer.ok && answer.incoming.map(row => row.message)).toEqual(['third', 'second'])
  expect(runtime.get(desk.root)?.behindAt).toBe(Date.parse((answer.ok && answer.incoming[0]?.date) || ''))
  expect(await refreshIncoming(desk.root, 60_000)).toEqual(answer)
  expect(await projectFreshness(desk.root)).toMatchObject({ state: 'behind', behind: 2 })
  expect(await saveAt(desk.root, second)).toMatchObject({ message: 'second' })
  expect(await savesHeld(desk.root, [second, third])).toEqual(new Set())
  expect(await saveSignature(desk.root, ` ${third.slice(0, 10).toUpperCase()} `)).toBe(third)
  expect(await pinOf(desk.root, third)).toBeUndefined()
  expect(await pinOf(desk.root, second)).toBe(second)
})

test('own saves beside incoming ones make a copy diverged, whatever its other branches hold', async () => {
  desk.kelm('branch', 'create', 'later')
  desk.kelm('branch', 'switch', 'later')
  desk.save('on another branch', { 'later.txt': 'l' })
  desk.kelm('branch', 'switch', 'main')
  desk.save('mine', { 'mine.txt': 'm' })
  forgetMemos()
  expect(await projectFreshness(desk.root)).toMatchObject({ state: 'diverged', behind: 2, ahead: 1 })
  const answer = await refreshIncoming(desk.root)
  const incoming = answer.ok ? answer.incoming.map(row => row.signature) : []
  expect(incoming).toHaveLength(2)
  expect(await savesHeld(desk.root, incoming)).toEqual(new Set())
})

test('after a pull that merges, the history shows both sides, and what the vault had keeps its number', async () => {
  await online(desk.root, 'sync')
  const rows = await getHistoryQuiet(desk.root)
  const main = rows.filter(row => row.branch === 'main')
  expect(main.map(row => row.message).toSorted()).toEqual(['first', 'merge', 'mine', 'second', 'third'])
  expect(main.filter(row => row.side).map(row => row.message)).toEqual(['mine'])
  const numbered = main.filter(row => !row.side).map(row => [row.version, row.message])
  expect(numbered).toEqual([
    [4, 'merge'],
    [3, 'third'],
    [2, 'second'],
    [1, 'first'],
  ])
  // Its number is another save's here.
  const [mine] = await fileHistoryQuiet(desk.root, 'mine.txt', { limit: 1, merged: true })
  expect(mine).toMatchObject({ side: true })
  expect(mine).not.toHaveProperty('aside')
  // What lies below the page is the line's own, and not added to it.
  const { rows: page } = await historyPageQuiet(desk.root, null, 2)
  expect(page.map(row => row.message).toSorted()).toEqual(['merge', 'mine', 'third'])
  expect(await projectFreshness(desk.root)).toMatchObject({ state: 'ahead', ahead: 2 })
  expect(runtime.get(desk.root)?.incoming).toEqual([])
  // A check that runs since before the merge answers first.
  await expect.poll(() => refreshIncoming(desk.root)).toMatchObject({ ok: true, incoming: [] })
  const since = Date.parse(main.find(row => row.message === 'mine')?.date ?? '')
  expect((await unsentRange(desk.root, since))?.map(row => row.message)).toEqual(['merge', 'mine'])
})

test('branches on the vault are listed beside those held here', async () => {
  await online(laptop, 'branch', 'create', 'idea')
  await online(laptop, 'branch', 'switch', 'idea')
  await saveIn(laptop, 'an idea')
  await online(laptop, 'push')
  const answer = await branchesOf(desk.root, true)
  expect(answer.branches.find(branch => branch.name === 'idea')).toEqual({
    name: 'idea',
    current: false,
    remote: true,
    from: 'main',
  })
  expect(answer.branches.find(branch => branch.name === 'main')).toMatchObject({ current: true, moved: true })
  forgetMemos()
  expect((await branchesOf(desk.root)).branches.map(branch => branch.name)).toContain('idea')
  const messages = async () => (await getHistoryQuiet(desk.root)).map(row => row.message)
  expect(await messages()).toContain('an idea')
  await cloud.kill()
  expect(await messages()).toContain('an idea')
  forgetReachability()
  expect(await switchBranch(desk.root, 'idea')).toMatchObject({ ok: false, code: 'unreachable' })
  for (let ask = 0; ask < 2; ask++) {
    forgetMemos()
    expect((await branchesOf(desk.root, true)).branches.map(branch => branch.name)).toContain('idea')
  }
  await cloud.start()
  forgetReachability()
})

test('a merge of a merge shows the saves of everybody', async () => {
  await saveIn(phone, 'on the phone')
  await online(desk.root, 'push')
  await online(phone, 'sync')
  const rows = await getHistoryQuiet(phone)
  const messages = rows.filter(row => row.branch === 'main').map(row => row.message)
  expect(messages.toSorted()).toEqual(['first', 'merge', 'merge', 'mine', 'on the phone', 'second', 'third'])
  // What others merged of one's own counts neither as missing there nor, once it is back, here.
  await online(phone, 'push')
  expect(await projectFreshness(desk.root)).toMatchObject({ state: 'behind', behind: 2, ahead: 0 })
  const mine = rows.filter(row => ['mine', 'on the phone'].includes(row.message)).map(row => row.signature)
  await online(desk.root, 'sync')
  expect(await projectFreshness(desk.root)).toMatchObject({ state: 'up-to-date' })
  expect(await savesHeld(desk.root, mine)).toEqual(new Set(mine))
})

test('a file that only a merged line ever held is known as saved', async () => {
  await saveIn(phone, 'password')
  rmSync(join(phone, 'password.txt'))
  await saveIn(phone, 'without it')
  await saveIn(desk.root, 'elsewhere')
  for (const [folder, verb] of [
    [phone, 'push'],
    [desk.root, 'sync'],
    [desk.root, 'push'],
    [phone, 'sync'],
  ] as const)
    await online(folder, verb)
  for (const copy of [desk.root, phone]) {
    const history = await fileHistoryQuiet(copy, 'password.txt', { gone: true, merged: true })
    expect(history.map(({ change, message }) => `${change} ${message}`)).toEqual(['D without it', 'A password'])
    expect(await neverShareVerdict(copy, 'password.txt')).toMatchObject({ inHistory: true })
  }
})

test('a save whose process ended before it noted that it waits is told as not sent', async () => {
  await online(desk.root, 'push')
  forgetMemos()
  expect((await outgoing(desk.root)).unsent).toBe(0)
  await saveIn(desk.root, 'killed')
  forgetMemos()
  expect((await outgoing(desk.root)).saves.map(row => row.message)).toEqual(['killed'])

  // Noted by a clock that ran ahead.
  markUnpushed(desk.root, Date.now() + 365 * 24 * 3_600_000)
  expect((await outgoing(desk.root)).unsent).toBe(1)
})
