import { setTimeout as wait } from 'node:timers/promises'
import { beforeAll, expect, test, vi } from 'vitest'
import { syncNow } from '../src/vault/copy/moves/pull.ts'
import { restoreVersion } from '../src/vault/copy/moves/restore-save.ts'
import { saveNow } from '../src/vault/copy/saves/asked-saves.ts'
import { saveChangesWhileAway } from '../src/vault/copy/saves/automatic-saves.ts'
import { setQuietTime } from '../src/vault/copy/saves/quiet-time.ts'
import { setAutoPush } from '../src/vault/copy/transfer/auto-push.ts'
import { pushNow } from '../src/vault/copy/transfer/push-now.ts'
import { readPositionNow } from '../src/vault/history/position.ts'
import { unsavedHere } from '../src/vault/history/project-status.ts'
import { lastPushOf } from '../src/vault/projects/push-records.ts'
import { startVault } from '../src/vault/start.ts'
import { runtimeOf } from '../src/vault/turns/runtime.ts'
import { startWatcher, stopWatcher } from '../src/vault/watching/folder-watch.ts'
import { startCloud } from './support/cloud.ts'
import { RESIDENT_ENGINE } from './support/real-copy.ts'
import { type SharedCopy, sharedProject } from './support/shared-project.ts'

const KEY = '-----BEGIN PRIVATE KEY-----\n'

const cloud = await startCloud()
beforeAll(() => {
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
})

test('whatever saves take is saved by itself, also logs, notes for agents, and what the never-share list lets in again', async () => {
  const files = { '.quarnignore': 'drafts/\n', 'ship.log': 'Day 1', 'drafts/a.md': 'a' }
  const [cid] = await sharedProject(cloud, 'Ship', files, 'Cid')
  cid.does(root => startWatcher({ path: root, autoVersion: true }))
  setQuietTime(cid.root, 300)
  // Once a save has read the whole folder, the next ones take only what was heard.
  for (const [path, text] of [
    ['a.md', 'a'],
    ['ship.log', 'Day 2'],
    ['.claude/plan.md', 'sail'],
    ['.quarnignore', ''],
  ] as const) {
    cid.write(path, text)
    await expect.poll(() => cid.does(unsavedHere), { timeout: 20_000 }).toEqual([])
  }
  stopWatcher(cid.root)
})

test('a copy taken to an earlier save to look at it stays there, until its person writes something', async () => {
  const [ann, bob] = await sharedProject(cloud, 'Log', { 'a.md': 'a', 'b.md': 'b' }, 'Ann', 'Bob')
  const send = async (copy: SharedCopy, text: string) => {
    copy.write('a.md', text)
    expect(await copy.does(root => saveNow(root, text))).toMatchObject({ ok: true, saved: true })
    expect(await copy.does(pushNow)).toMatchObject({ ok: true })
  }
  const first = (await ann.does(readPositionNow))!.revision
  await send(ann, 'a2')
  ann.does(root => setAutoPush(root, true))
  ann.does(root => startWatcher({ path: root, autoVersion: true }))
  setQuietTime(ann.root, 300)
  expect(await ann.does(root => restoreVersion(root, first))).toMatchObject({ ok: true })
  const looks = async () => {
    await wait(3000)
    expect(ann.read('a.md')).toBe('a')
  }
  await looks()
  await bob.does(root => syncNow(root))
  await send(bob, 'a3')
  await looks()
  await ann.does(saveChangesWhileAway)
  await looks()
  ann.write('b.md', 'b2')
  await expect.poll(() => [ann.read('a.md'), ann.read('b.md')], { timeout: 20_000 }).toEqual(['a3', 'b2'])
  stopWatcher(ann.root)
})

test('what Ann writes is saved and sent by itself, and joins what Bob has not saved yet', async () => {
  const files = { 'a.md': 'a', 'b.md': 'b' }
  const [ann, bob] = await sharedProject(cloud, 'Notes', files, 'Ann', 'Bob')
  bob.write('b.md', 'bob writes')

  const project = ann.does(runtimeOf)
  const firstSave = project.versionCount ?? 0
  ann.does(root => setAutoPush(root, true))
  ann.does(root => startWatcher({ path: root, autoVersion: true }))
  setQuietTime(ann.root, 500)
  ann.write('a.md', 'ann writes')
  ann.write('keys/server.key', KEY)
  ann.write('.env', 'SECRET=1')
  const savedAndSent = { busy: false, status: 'ready', pushPending: false, versionCount: firstSave + 1 }
  await vi.waitFor(() => expect(project).toMatchObject(savedAndSent), 120_000)
  stopWatcher(ann.root)

  expect(await bob.does(root => syncNow(root))).toMatchObject({ ok: true, changed: true })
  expect(['a.md', 'b.md', 'keys/server.key', '.env'].map(bob.read)).toEqual(['ann writes', 'bob writes', null, null])

  await cloud.kill()
  ann.write('a.md', 'offline')
  expect(await ann.does(root => saveNow(root))).toMatchObject({ ok: true, saved: true })
  // That the vault is gone is noticed before or during the push.
  expect(project).toMatchObject({ pushPending: true, detail: expect.stringMatching(/^saved here[,;]/) })
  expect(ann.does(lastPushOf).unsentSince).toEqual(expect.any(Number))
})
