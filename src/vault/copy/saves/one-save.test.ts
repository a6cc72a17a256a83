import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, expect, test, vi } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { changeProject } from '../../projects/projects-file.ts'
import { lastPushOf } from '../../projects/push-records.ts'
import { runtimeOf } from '../../turns/runtime.ts'
import { saveNow } from './asked-saves.ts'
import { saveChangesWhileAway, scheduleCycle } from './automatic-saves.ts'
import { writePick } from './commit/staging-list.ts'
import { versionCycle } from './one-save.ts'
import { resetForTests as forgetQuietTimes, markOverflow, quietTimeNow, setQuietTime } from './quiet-time.ts'

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

const KEY = '-----BEGIN PRIVATE KEY-----\n'

afterEach(forgetQuietTimes)

function quietCopy(name: string) {
  const copy = realCopy(ann, name)
  setQuietTime(copy.root, 50)
  return { copy, project: runtimeOf(copy.root) }
}

test('a folder that was changed is saved once it is quiet, without keys and never-shared files', async () => {
  const { copy, project } = quietCopy('quiet')
  copy.write({ 'a.md': 'a', '.env': 'SECRET=1', 'deploy.pem': KEY, 'site.pem': 'CERTIFICATE', 'new/server.KEY': KEY })
  scheduleCycle(copy.root, ['a.md', '.env', 'deploy.pem'])
  scheduleCycle(copy.root, ['site.pem', 'new/server.KEY'])
  await vi.waitFor(
    () => expect(project).toMatchObject({ lastSave: { number: 1 }, status: 'ready', busy: false }),
    120_000,
  )
  expect(['a.md', 'site.pem'].map(copy.saved)).toEqual(['a', 'CERTIFICATE'])
  expect(['.env', 'deploy.pem', 'new/server.KEY'].map(copy.saved)).toEqual([null, null, null])
})

test('a save made by itself tells how many files it holds, not how many it heard of', async () => {
  const { copy, project } = quietCopy('counted')
  copy.write({ 'a.md': 'a', '.env': 'SECRET=1' })
  scheduleCycle(copy.root, ['a.md', '.env', 'gone.tmp'])
  await vi.waitFor(() => expect(project.lastSave?.number).toBe(1), 120_000)
  expect(copy.kelm('--json', 'history', '1')).toContain('checkpoint: 1 file"')
})

test('changes that meet a busy project wait for the next quiet time, none is dropped', async () => {
  const { copy, project } = quietCopy('busy')
  copy.write({ 'a.md': 'a' })
  project.busy = true
  scheduleCycle(copy.root, ['a.md'])
  await sleep(200)
  project.busy = false
  await vi.waitFor(() => expect(project.lastSave?.number).toBe(1), 120_000)
})

test('a change that met a full disk is saved by itself once there is room', async () => {
  const { copy, project } = quietCopy('full')
  await versionCycle(copy.root, null, 'everything')
  copy.write({ 'a.md': 'a' })
  process.env.VELLORAN_FREE_BYTES = '1000'
  scheduleCycle(copy.root, ['a.md'])
  await vi.waitFor(() => expect(project.status).toBe('error'), 120_000)
  delete process.env.VELLORAN_FREE_BYTES
  await vi.waitFor(() => expect(project).toMatchObject({ status: 'ready', lastSave: { number: 1 } }), 120_000)
})

test('what changed while nobody watched is saved by itself once the folder lets a save begin', async () => {
  const { copy, project } = quietCopy('refused')
  copy.write({ 'a.md': 'a' })
  // Nothing can be written where the save's lock is to be, as on a full disk.
  const inTheWay = join(copy.root, '.quarn', `velloran-save.lock.${process.pid}.tmp`)
  mkdirSync(inTheWay)
  await saveChangesWhileAway(copy.root)
  expect(project.status).toBe('error')
  rmSync(inTheWay, { recursive: true })
  await vi.waitFor(() => expect(project).toMatchObject({ status: 'ready', lastSave: { number: 1 } }), 120_000)
})

test('a change that could not be saved is in the next save, which only hears of another', async () => {
  const { copy, project } = quietCopy('failed')
  const dot = join(copy.root, '.quarn')
  await versionCycle(copy.root, null, 'everything')
  copy.write({ 'a.md': 'a' })
  renameSync(dot, `${dot}-gone`)
  scheduleCycle(copy.root, ['a.md'])
  await vi.waitFor(() => expect(project.status).toBe('error'), 120_000)
  renameSync(`${dot}-gone`, dot)
  copy.write({ 'b.md': 'b' })
  scheduleCycle(copy.root, ['b.md'])
  await vi.waitFor(() => expect(project).toMatchObject({ lastSave: { number: 1 }, status: 'ready' }), 120_000)
  expect(['a.md', 'b.md'].map(copy.saved)).toEqual(['a', 'b'])
})

test('while files are staged no save is made by itself, and afterwards none of its changes is missing', async () => {
  const { copy, project } = quietCopy('staged')
  copy.write({ 'a.md': 'a', 'b.md': 'b' })
  writePick(copy.root, ['a.md'])
  scheduleCycle(copy.root, ['b.md'])
  await saveChangesWhileAway(copy.root)
  expect(quietTimeNow(copy.root).waiting).toBe(1)
  expect(project.lastSave).toBeUndefined()
  writePick(copy.root, [])
  await vi.waitFor(() => expect(project.lastSave).toBeDefined(), 120_000)
  expect(['a.md', 'b.md'].map(copy.saved)).toEqual(['a', 'b'])
})

test('a staged file without a change left keeps no other from being saved by itself', async () => {
  const { copy } = quietCopy('staged and taken back')
  copy.save('first', { 'a.md': 'a' })
  copy.write({ 'b.md': 'b' })
  writePick(copy.root, ['a.md'])
  scheduleCycle(copy.root, ['b.md'])
  await vi.waitFor(() => expect(copy.saved('b.md')).toBe('b'), 120_000)
})

test('a watch that lost track has the whole folder read', async () => {
  const { copy, project } = quietCopy('lost')
  copy.write({ 'deep/a.md': 'a' })
  markOverflow(copy.root, 'watch')
  scheduleCycle(copy.root, [])
  await vi.waitFor(() => expect(project.lastSave).toBeDefined(), 120_000)
  expect(copy.kelm('--json', 'history', '1')).toContain(
    'checkpoint: files changed faster than the watch could name them',
  )
  expect(copy.saved('deep/a.md')).toBe('a')
})

test('a save that would delete a great part of the project needs a yes', async () => {
  const { copy, project } = quietCopy('deletions')
  const files = Array.from({ length: 404 }, (_, index) => `files/${index}.txt`)
  copy.save('first', Object.fromEntries(files.map(file => [file, file])))
  const remove = (from: number, to: number) => {
    for (const file of files.slice(from, to)) rmSync(join(copy.root, file))
  }
  remove(0, 101)
  await versionCycle(copy.root, null, 'tidy')
  expect(project).toMatchObject({ status: 'error', refusal: { code: 'mass_delete', deleting: 101, of: 404 } })
  expect(project.detail).toContain('this save would delete 101 files of the 404 the last save holds here')
  expect(copy.kelm('status')).not.toContain('D files/')

  writeFileSync(join(copy.root, files[0] as string), 'back')
  await versionCycle(copy.root, null, 'tidy')
  expect(project).toMatchObject({ status: 'ready', lastSave: { number: 2 } })
  remove(101, 404)
  await saveNow(copy.root, 'tidy', { yes: true })
  expect(project.lastSave?.number).toBe(3)
})

test('a save made while the vault is away counts as waiting for it', async () => {
  const { copy, project } = quietCopy('away')
  changeProject(copy.root, record => void Object.assign(record, { vaultAt: 1, autoPush: true }))
  copy.write({ 'a.md': 'a' })
  expect(await versionCycle(copy.root, null, 'away')).toMatchObject({ outcome: 'saved' })
  expect(project.pushPending).toBe(true)
  expect(lastPushOf(copy.root).unsentSince).toBeGreaterThan(0)
  copy.write({ 'a.md': 'b' })
  const notSent = expect.stringMatching(/^saved here, but .* cannot be reached/)
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: true, notSent })
})

test('a folder that is gone is said to be unreachable', async () => {
  const { copy, project } = quietCopy('gone')
  await rm(copy.root, { recursive: true, maxRetries: 10 })
  await versionCycle(copy.root, null, 'x')
  expect(project).toMatchObject({ status: 'error', detail: expect.stringContaining('Nothing was deleted.') })
})

test('a save that ends a waiting merge is told as made', async () => {
  const { copy, project } = quietCopy('merging')
  copy.save('first', { 'a.txt': 'first' })
  copy.kelm('branch', 'create', 'side')
  copy.kelm('branch', 'switch', 'side')
  copy.save('theirs', { 'a.txt': 'theirs' })
  copy.kelm('branch', 'switch', 'main')
  copy.save('mine', { 'a.txt': 'mine' })
  copy.kelm('branch', 'merge', 'side')
  copy.write({ 'b.txt': 'my work' })
  await versionCycle(copy.root, null, 'my work')
  expect(project).toMatchObject({ status: 'ready', superposed: ['a.txt'], lastSave: { number: 3 } })
  expect(copy.saved('b.txt')).toBe('my work')
})
