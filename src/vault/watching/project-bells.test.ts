/*
 * Checks how a watched project follows the news that a test cloud rings, from the socket to the
 * call of syncNow. One real copy is set up once, with a project record that sends by itself, and
 * most tests work on it through real engine commands. They depend on their order: each takes over
 * the repository, the record and the sync state that the one before left behind. Since syncNow is
 * replaced, a ring never moves the copy, and tests that need it moved run the engine's own sync.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { RESIDENT_ENGINE } from '../../../test/support/real-copy.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { syncNow } from '../copy/moves/pull.ts'
import { kelm } from '../engine/kelm.ts'
import { stopResidents } from '../engine/residents/resident-call.ts'
import { onTreeChanged } from '../engine/tree-changes.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { readPositionNow } from '../history/position.ts'
import { changeProject, loadProjects, saveProjects } from '../projects/projects-file.ts'
import { runtime } from '../turns/runtime.ts'
import { startWatcher, stopWatcher } from './folder-watch.ts'
import { noteRingBefore, syncOnRing } from './project-bells.ts'

// The pull has tests of its own; here it tells what it was asked for.
vi.mock('../copy/moves/pull.ts', () => ({ syncNow: vi.fn(async () => ({ ok: true, changed: false })) }))

const cloud = await startCloud()
let path: string

beforeAll(async () => {
  become(newPerson('Ann'))
  Object.assign(process.env, cloud.account('ann').env, RESIDENT_ENGINE)
  path = join(tempFolder(), 'plans')
  mkdirSync(path)
  const address = `${cloud.env.VELLORAN_VAULT_URL}/plans-0123456789ab`
  await kelm(path, ['repository', 'create', address])
  // Has to follow the first create, since the id it passes on is read from the folder that the
  // first one set up.
  await kelm(tempFolder(), ['repository', 'create', address, '--id', repoIdAt(path)!])
  await save('first')
  const file = loadProjects()
  // Without autoPush, syncOnRing returns before it does anything, and without a record the bell
  // would have no published project to open for.
  file.projects.push({ path, name: 'plans', addedAt: 1, vaultAt: 2, autoPush: true })
  saveProjects(file)
})
afterAll(() => {
  stopWatcher(path)
  stopResidents()
})
beforeEach(() => {
  // Clears the recorded calls but keeps the answer, so a test that changes the answer for good has
  // to put it back itself.
  vi.mocked(syncNow).mockClear()
  // A fresh entry drops behindAt and incoming of the test before. There has to be one, as
  // lookForSaves gives up on a project without an entry.
  runtime.set(path, { status: 'ready' })
})

async function save(text: string, root = path): Promise<void> {
  writeFileSync(join(root, 'a.txt'), text)
  for (const args of [['stage', '.', '--scan'], ['commit', text, '--non-interactive'], ['push']])
    expect(await kelm(root, args)).toMatchObject({ ok: true, out: expect.anything() })
}

test('a watched project hears the vault’s news and follows its head', async () => {
  startWatcher({ path, autoVersion: false })
  const news = vi.fn()
  const off = onTreeChanged(news)
  // The socket opens some time after startWatcher returns, so each try rings again.
  await vi.waitFor(async () => {
    await cloud.change('ring', { project: repoIdAt(path), frame: { kind: 'claims' } })
    expect(news).toHaveBeenCalledWith(path, 'cloud')
  }, 120_000)

  // One's own push rings back, and brings nothing.
  await save('from here')
  const other = join(tempFolder(), 'other')
  expect(
    await kelm(tempFolder(), ['clone', `${cloud.env.VELLORAN_VAULT_URL}/plans-0123456789ab`, other]),
  ).toMatchObject({ ok: true })
  await save('from elsewhere', other)
  await vi.waitFor(() => expect(syncNow).toHaveBeenCalled(), 120_000)
  // The replaced sync brings nothing in, so the copy stays behind and both marks remain to be
  // seen.
  await vi.waitFor(
    () =>
      expect(runtime.get(path)).toMatchObject({
        behindAt: expect.any(Number),
        incoming: [{ message: 'from elsewhere' }],
      }),
    120_000,
  )
  expect(syncNow).toHaveBeenCalledOnce()
  stopWatcher(path)

  // What came while no bell was open is followed when the next one opens, or once the vault has an answer again.
  vi.mocked(syncNow).mockClear()
  // The one 503 makes followOnOpen plan another look instead of a sync: first try, 15 s.
  await cloud.rule({ method: 'GET', path: '/branches/', status: 503, times: 1 })
  const timers = vi.spyOn(globalThis, 'setTimeout')
  startWatcher({ path, autoVersion: false })
  const later = () => timers.mock.calls.find(([, ms]) => ms === 15_000)
  await vi.waitFor(() => expect(later()).toBeDefined(), 120_000)
  // Runs the planned look by hand instead of waiting 15 s. The branch now answers with a head that
  // the copy lacks, so a sync starts without a save or head to name.
  later()![0]()
  await vi.waitFor(() => expect(syncNow).toHaveBeenCalledWith(path, undefined), 120_000)
  timers.mockRestore()
  off()
})

test('a copy that its person took to an earlier save is left there, whatever the vault tells', async () => {
  const first = (await readPositionNow(path))!.revision
  await kelm(path, ['sync'])
  expect(await kelm(path, ['sync', first])).toMatchObject({ ok: true })
  syncOnRing(path)
  // A call that must not come cannot be waited for, so the loop gets a second to reach isGoneBack
  // and skip the sync.
  await new Promise(done => setTimeout(done, 1000))
  expect(syncNow).not.toHaveBeenCalled()
  // Back to the newest save, or isGoneBack would hold up the syncs that later tests expect.
  expect(await kelm(path, ['sync'])).toMatchObject({ ok: true })
})

test('a project that was published anew hears its new cloud copy', async () => {
  startWatcher({ path, autoVersion: false })
  await rm(join(path, '.quarn'), { recursive: true, maxRetries: 10 })
  const address = `${cloud.env.VELLORAN_VAULT_URL}/anew-0123456789ab`
  await kelm(path, ['repository', 'create', address])
  await kelm(tempFolder(), ['repository', 'create', address, '--id', repoIdAt(path)!])
  // The folder is still watched, so this call matters for its bell: the repository id differs from
  // the bell's, which is closed and replaced by one for the new id.
  startWatcher({ path, autoVersion: false })
  const news = vi.fn()
  const off = onTreeChanged(news)
  await vi.waitFor(async () => {
    await cloud.change('ring', { project: repoIdAt(path), frame: { kind: 'claims' } })
    expect(news).toHaveBeenCalledWith(path, 'cloud')
  }, 120_000)
  off()
})

test('news that a file held by another program kept out are tried again, ever more seldom', async () => {
  vi.mocked(syncNow).mockResolvedValue({ ok: false, changed: false, code: 'in_use' })
  const timers = vi.spyOn(globalThis, 'setTimeout')
  // The count of held syncs lives on between rings: the first makes it 1 and plans 15 s, the
  // second makes it 2 and plans 30 s.
  for (const wait of [15_000, 30_000]) {
    syncOnRing(path)
    await vi.waitFor(() => expect(timers.mock.calls.map(([, ms]) => ms)).toContain(wait), 60_000)
  }
  timers.mockRestore()
  // Puts the good answer back for the tests below; the third sync then sets the count of held
  // syncs to 0.
  vi.mocked(syncNow).mockResolvedValue({ ok: true, changed: false })
  syncOnRing(path)
  await vi.waitFor(() => expect(syncNow).toHaveBeenCalledTimes(3), 60_000)
})

test('rings during a sync cause one more, for the latest of them', async () => {
  let end = () => {}
  vi.mocked(syncNow).mockImplementationOnce(() => new Promise(done => (end = () => done({ ok: true, changed: true }))))
  syncOnRing(path, undefined, 'A'.repeat(64))
  // Until syncNow has been called, end is still the empty function, and calling it would leave the
  // sync hanging.
  await vi.waitFor(() => expect(syncNow).toHaveBeenCalledOnce(), 120_000)
  for (const save of ['one', 'two', 'three']) syncOnRing(path, save, 'b'.repeat(64))
  end()
  await vi.waitFor(() => expect(syncNow).toHaveBeenCalledTimes(2), 120_000)
  await new Promise(done => setTimeout(done, 20))
  // The head arrives in lower case. Of the three later rings the last overwrote the others, and
  // its save goes before its head, so the b's are not passed on.
  expect(vi.mocked(syncNow).mock.calls).toEqual([
    [path, { ringHead: 'a'.repeat(64) }],
    [path, { ring: 'three' }],
  ])
  // From here on this project ignores rings, so a test that needs a sync has to stand above.
  changeProject(path, record => void delete record.autoPush)
  syncOnRing(path)
  expect(syncNow).toHaveBeenCalledTimes(2)
})

test('a ring that was missed is noted', () => {
  const noted = vi.spyOn(console, 'info').mockImplementation(() => {})
  const head = (before: string, now: string) =>
    noteRingBefore('/a', { kind: 'head', branch: 'b1', name: 'main', before, head: now })
  // Nothing was heard of this branch before, so s0 has nothing to be compared with. The next ring
  // moves from s1, the head just remembered, while the third moves from s3 although s2 was the
  // last heard.
  head('s0', 's1')
  head('s1', 's2')
  expect(noted).not.toHaveBeenCalled()
  head('s3', 's4')
  expect(noted).toHaveBeenCalledWith(
    '[doorbell] /a: a ring was missed on main (heard s2, this one moved from s3); reading the head',
  )
  noted.mockRestore()
})
