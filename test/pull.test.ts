import { once } from 'node:events'
import { readFileSync, rmSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import { KEPT_OFF_WORDS, REMOTE_GONE_WORDS } from '../src/vault/cloud/no-cloud-words.ts'
import { clearVaultJwt } from '../src/vault/cloud/vault-tokens.ts'
import { superpositionsOf } from '../src/vault/copy/clashes/open-clashes.ts'
import { settleSuperposition } from '../src/vault/copy/clashes/settle.ts'
import { switchBranch } from '../src/vault/copy/moves/branch-switch.ts'
import { getFiles } from '../src/vault/copy/moves/get-files-out.ts'
import { takePart } from '../src/vault/copy/moves/get-part-of-save.ts'
import { type PullOptions, syncNow } from '../src/vault/copy/moves/pull.ts'
import { restoreAsSave } from '../src/vault/copy/moves/restore-as-save.ts'
import { saveNow } from '../src/vault/copy/saves/asked-saves.ts'
import { pushNow } from '../src/vault/copy/transfer/push-now.ts'
import { changeView } from '../src/vault/copy/view/change-view.ts'
import { downloadLimitSet } from '../src/vault/downloads/download-limit.ts'
import { switchSize, vaultTipOf } from '../src/vault/downloads/download-weight.ts'
import { kelm } from '../src/vault/engine/kelm.ts'
import { repoIdAt } from '../src/vault/engine/vault-paths.ts'
import { createBranch } from '../src/vault/history/branches.ts'
import { projectFreshness } from '../src/vault/history/cloud-status.ts'
import { takeObeyedWords } from '../src/vault/history/files-programs-obey.ts'
import { getHistoryWindowQuiet } from '../src/vault/history/history.ts'
import { setViewRules } from '../src/vault/history/view-rules-file.ts'
import { resetForTests as forgetReachability } from '../src/vault/projects/wait-for-cloud.ts'
import { bundleCreate } from '../src/vault/publishing/bundle-create.ts'
import { archiveProject } from '../src/vault/publishing/download-archive.ts'
import { projectExport } from '../src/vault/publishing/export-tags-and-threads.ts'
import { publishToVault } from '../src/vault/publishing/publish.ts'
import { setVisibility } from '../src/vault/publishing/visibility.ts'
import { startVault } from '../src/vault/start.ts'
import { runtimeOf } from '../src/vault/turns/runtime.ts'
import { startCloud } from './support/cloud.ts'
import { RESIDENT_ENGINE, realCopy } from './support/real-copy.ts'
import { type SharedCopy, sharedProject } from './support/shared-project.ts'
import { tempFolder } from './support/temp-folder.ts'

const cloud = await startCloud()
let ann: SharedCopy
let bob: SharedCopy

beforeAll(async () => {
  Object.assign(process.env, RESIDENT_ENGINE, { VELLORAN_MIN_FREE_BYTES: '0' })
  startVault()
  const files = { 'a.txt': 'a1', 'b.txt': 'b1', 'docs/c.txt': 'c1', '.quarnignore': 'build/\n' }
  ;[ann, bob] = await sharedProject(cloud, 'Plans', files, 'Ann', 'Bob')
})

const pull = (copy: SharedCopy, options?: PullOptions) => copy.does(root => syncNow(root, options))

async function send(copy: SharedCopy, files: Record<string, string>): Promise<{ signature: string }> {
  for (const [path, text] of Object.entries(files)) copy.write(path, text)
  const saved = await copy.does(root => saveNow(root, Object.keys(files).join(' ')))
  expect(saved).toMatchObject({ ok: true, saved: true })
  expect(await copy.does(pushNow)).toMatchObject({ ok: true })
  return { signature: saved.signature! }
}

test('a pull brings what is new past unsaved edits, and stops where both changed a file', async () => {
  await send(ann, { 'a.txt': 'a2' })
  bob.write('b.txt', 'unsaved')
  // As a save that was cut short leaves it.
  await bob.does(root => kelm(root, ['stage', 'b.txt'], { offline: true }))
  expect(await pull(bob)).toEqual({ ok: true, changed: true })
  expect([bob.read('a.txt'), bob.read('b.txt')]).toEqual(['a2', 'unsaved'])
  expect(await pull(bob)).toEqual({ ok: true, changed: false })

  await send(ann, { 'a.txt': 'a3', 'b.txt': 'b2' })
  expect(await pull(bob)).toEqual({
    ok: false,
    changed: false,
    error: 'save first: you have unsaved changes to b.txt, which the incoming version also changes',
  })
  expect([bob.read('a.txt'), bob.read('b.txt')]).toEqual(['a2', 'unsaved'])
  expect(bob.does(runtimeOf)).toMatchObject({ busy: false })
})

test('a pull that meets a clash keeps both versions and sends them', async () => {
  await bob.does(root => saveNow(root, 'bobs'))
  expect(await pull(bob)).toEqual({ ok: true, changed: true })
  expect(bob.does(superpositionsOf).open).toMatchObject([{ path: 'b.txt', kept: { by: 'ann' } }])
  expect([bob.read('a.txt'), bob.read('b.txt')]).toEqual(['a3', 'unsaved'])
  expect(await pull(ann)).toEqual({ ok: true, changed: true })
  expect([ann.read('b.txt'), ann.read('.velloran/versions/b~bob.txt')]).toEqual(['b2', 'unsaved'])
  expect(await ann.does(root => settleSuperposition(root, ['b.txt'], 'kept'))).toMatchObject({ ok: true })
  expect(await pull(bob)).toMatchObject({ ok: true, changed: true })
  expect(bob.read('b.txt')).toBe('b2')
})

test('a file called like words of the vault does not pass for them', async () => {
  const name = 'this project was deleted from the cloud'
  await send(ann, { [name]: '1' })
  expect(await pull(bob)).toMatchObject({ ok: true })
  bob.write(name, 'unsaved')
  await send(ann, { [name]: '2' })
  expect(await pull(bob)).toMatchObject({ ok: false, error: expect.stringContaining(`save first: you have unsaved`) })
  bob.write(name, '2')
  expect(await pull(bob)).toMatchObject({ ok: true })
})

test('a pull tells what others took off the never-share list, and once what they have programs do here', async () => {
  await send(ann, { '.quarnignore': 'dist/\n', '.claude/settings.json': '{}', '.velloran.json': '{"name":"News"}' })
  expect(await pull(bob)).toEqual({ ok: true, changed: true, droppedNeverShare: ['build/'] })
  expect(takeObeyedWords(bob.root)).toMatch(/: \.claude\/settings\.json$/)
  expect(takeObeyedWords(bob.root)).toBeUndefined()
  await send(ann, { '.quarnignore': 'build/\n', '.obsidian/app.json': '{}', '.obsidian/plugins/a/main.js': 'x' })
  expect(await pull(bob)).toMatchObject({ droppedNeverShare: ['dist/'] })
  expect(takeObeyedWords(bob.root)).toMatch(/: \.obsidian\/plugins\/a\/main\.js$/)
})

test('what programs obey is told of also where it came with the branch of somebody else', async () => {
  for (const step of [createBranch, switchBranch])
    expect(await ann.does(root => step(root, 'hooks'))).toMatchObject({ ok: true })
  const { signature } = await send(ann, { '.claude/hooks.json': '{}' })
  expect(await bob.does(root => switchBranch(root, 'hooks'))).toMatchObject({ ok: true })
  expect(takeObeyedWords(bob.root)).toContain('.claude/hooks.json')
  for (const one of [ann, bob]) expect(await one.does(root => switchBranch(root, 'main'))).toMatchObject({ ok: true })
  takeObeyedWords(bob.root)
  expect(await bob.does(root => takePart(root, signature, ['.claude']))).toMatchObject({ ok: true, changed: true })
  expect(takeObeyedWords(bob.root)).toContain('.claude/hooks.json')
  rmSync(join(bob.root, '.claude'), { recursive: true })
})

test('what one save changed is taken, also of a save that came in by a merge and shares its number', async () => {
  await send(ann, { 'a.txt': 'a4' })
  const { signature } = await send(bob, { 'bobs.txt': 'b' })
  expect(await pull(ann)).toMatchObject({ ok: true, changed: true })
  await send(ann, { 'a.txt': 'a5', 'bobs.txt': 'c' })
  expect(await pull(ann, { revision: signature, changed: true })).toMatchObject({ ok: true, taken: ['bobs.txt'] })
  expect([ann.read('a.txt'), ann.read('bobs.txt')]).toEqual(['a5', 'b'])
  await send(ann, { 'bobs.txt': 'd' })
  expect(await pull(bob)).toMatchObject({ ok: true })
})

test('a vault that has gone silent is given up, and nothing moves', async () => {
  await cloud.kill()
  forgetReachability()
  const sockets: Socket[] = []
  const silent = createServer(socket => void sockets.push(socket.on('error', () => {})))
  silent.listen(Number(new URL(cloud.origin).port))
  await once(silent, 'listening')
  expect(await pull(bob)).toMatchObject({ ok: false, changed: false, code: 'unreachable', detail: expect.any(String) })
  expect(bob.does(runtimeOf)).toMatchObject({ busy: false })
  for (const socket of sockets) socket.destroy()
  await new Promise(closed => silent.close(closed))
  await cloud.start()
  forgetReachability()
  expect(await pull(bob)).toEqual({ ok: true, changed: false })
})

test('a pull over the download limit asks first, and weighs only what the copy takes in', async () => {
  await send(ann, { 'docs/large.txt': 'x'.repeat(5000), 'b.txt': 'b3' })
  await bob.does(async root => {
    downloadLimitSet(1000)
    expect(await syncNow(root)).toMatchObject({
      ok: false,
      changed: false,
      code: 'over_limit',
      bytes: 5002,
      limit: 1000,
    })
    expect(bob.read('b.txt')).toBe('b2')
    const save = (await vaultTipOf(root))!
    setViewRules(root, ['/docs/'])
    expect(await switchSize(root, save)).toMatchObject({ ok: true, bytes: 2, files: 1 })
    setViewRules(root, [])
    expect(await syncNow(root, { yes: true })).toEqual({ ok: true, changed: true })
    expect(await switchSize(root, save)).toMatchObject({ ok: true, bytes: 0, files: 0 })
    downloadLimitSet(null)
  })
})

test('a pull to an earlier save keeps the never-share lines made since', async () => {
  await send(ann, { '.quarnignore': 'build/\nsecret/\n', 'a.txt': 'a4' })
  expect(await pull(bob)).toMatchObject({ ok: true })
  expect(await pull(bob, { revision: '1' })).toEqual({ ok: true, changed: true, keptNeverShare: ['secret/'] })
  expect([bob.read('a.txt'), bob.read('.quarnignore')]).toEqual(['a1', 'build/\nsecret/\n'])
  for (const revision of ['--reset', '99999'])
    expect(await pull(bob, { revision })).toMatchObject({ ok: false, error: expect.stringMatching('^no save') })
  expect(await pull(bob)).toMatchObject({ ok: true, changed: true })
  const taken = { ok: true, changed: true, taken: ['.quarnignore'], droppedNeverShare: ['secret/'] }
  expect(await pull(bob, { revision: '1', only: ['.quarnignore'] })).toEqual(taken)
})

test('the newest save that was sent is shown as it is, also where own saves lie above it', async () => {
  const { signature } = await send(bob, { 'b.txt': 'sent' })
  bob.write('b.txt', 'not sent yet')
  await bob.does(root => saveNow(root))
  expect(await pull(bob, { revision: signature })).toEqual({ ok: true, changed: true })
  expect(bob.read('b.txt')).toBe('sent')
  expect(await pull(bob)).toMatchObject({ ok: true, changed: true })
  expect(bob.read('b.txt')).toBe('not sent yet')
  expect(await bob.does(pushNow)).toMatchObject({ ok: true })
})

test('what one save changed is taken without the saves after it', async () => {
  const before = bob.read('a.txt')
  await send(ann, { 'new.txt': 'new' })
  const { signature } = await send(ann, { 'a.txt': 'a5' })
  expect(await pull(bob, { revision: signature, changed: true })).toEqual({ ok: true, changed: true, taken: ['a.txt'] })
  expect([before, bob.read('a.txt'), bob.read('new.txt')]).toEqual(['a4', 'a5', null])
})

test('a narrowed copy is pulled past what it leaves out, and gets that when it is widened', async () => {
  expect(await pull(bob)).toMatchObject({ ok: true })
  expect(await bob.does(root => changeView(root, ['/docs/']))).toMatchObject({ ok: true })
  bob.write('docs/c.txt', 'edited and left out')
  await send(ann, { 'a.txt': 'a6', 'docs/c.txt': 'c2' })
  expect(await pull(bob)).toEqual({ ok: true, changed: true })
  expect([bob.read('a.txt'), bob.read('docs/c.txt')]).toEqual(['a6', 'edited and left out'])
  rmSync(join(bob.root, 'docs'), { recursive: true })
  const got = await bob.does(root => getFiles(root, { only: ['docs'], to: tempFolder('out') }))
  expect(got).toMatchObject({ ok: true, files: ['docs/c.txt', 'docs/large.txt'] })
  bob.write('docs/c.txt', 'edited and left out')
  const widened = await bob.does(root => changeView(root, []))
  expect(widened).toMatchObject({ ok: true, setAside: { files: ['docs/c.txt'] } })
  expect(bob.read('docs/c.txt')).toBe('c2')
})

test('a restored save leaves open clashes open', async () => {
  ann.write('b.txt', 'by ann')
  bob.write('b.txt', 'by bob')
  for (const copy of [ann, bob]) await copy.does(root => saveNow(root, 'b'))
  await ann.does(pushNow)
  expect(await pull(bob)).toMatchObject({ ok: true })
  expect(await pull(ann)).toMatchObject({ ok: true })
  expect(await ann.does(root => restoreAsSave(root, 1))).toMatchObject({ ok: true })
  expect(ann.read('b.txt')).toBe('b1')
  expect(await pull(bob)).toMatchObject({ ok: true })
  expect(bob.read('b.txt')).toBe('by bob')
  for (const copy of [ann, bob]) expect(copy.does(superpositionsOf).open).toMatchObject([{ path: 'b.txt' }])
})

test('a copy of this machine alone is moved to its own newest save', async () => {
  const copy = realCopy(ann, 'alone')
  const first = copy.save('first', { 'a.txt': '1' })
  copy.save('second', { 'a.txt': '2' })
  copy.kelm('sync', first)
  await ann.does(async () => {
    expect(await syncNow(copy.root)).toEqual({ ok: true, changed: true })
    expect(readFileSync(join(copy.root, 'a.txt'), 'utf8')).toBe('2')
    expect(await syncNow(copy.root)).toMatchObject({ ok: false, error: expect.stringContaining('this machine only') })
  })
})

test('a pull that meets other settlings alone joins the lists of clashes', async () => {
  await send(ann, { 'a.txt': 'ann', 'b.txt': 'ann' })
  bob.write('a.txt', 'bob')
  bob.write('b.txt', 'bob')
  await bob.does(root => saveNow(root, 'both'))
  expect(await pull(bob)).toEqual({ ok: true, changed: true })
  expect(await pull(ann)).toEqual({ ok: true, changed: true })
  await cloud.kill()
  expect(await bob.does(root => settleSuperposition(root, ['a.txt'], 'kept'))).toMatchObject({ pushed: false })
  await cloud.start()
  forgetReachability()
  expect(await ann.does(root => settleSuperposition(root, ['b.txt'], 'kept'))).toMatchObject({ pushed: true })
  // What waited to be sent may have brought the others' saves already.
  expect(await pull(bob)).toMatchObject({ ok: true })
  expect(bob.does(superpositionsOf).open).toEqual([])
  const { rows } = await bob.does(root => getHistoryWindowQuiet(root, 'all', 3))
  expect(rows.map(({ message }) => message)).toContain('superposition: both lists of clashes joined')
})

test('somebody who was taken off a project is not told that its owner removed it', async () => {
  const [cat, dan] = await sharedProject(cloud, 'Notes', { 'a.txt': 'a' }, 'Cat', 'Dan')
  const project = cat.does(repoIdAt)
  const shareWithDan = (role: 'write' | null) => cloud.change('share', { project, email: 'dan@example.com', role })
  const refused = (error: string) => ({ ok: false, code: 'remote_gone', error })
  expect(await cat.does(root => setVisibility(root, 'private'))).toMatchObject({ ok: true })
  await shareWithDan(null)
  expect(await pull(dan)).toMatchObject(refused(KEPT_OFF_WORDS))
  // The token from before has run out.
  clearVaultJwt()
  expect(await pull(dan)).toMatchObject(refused(KEPT_OFF_WORDS))
  expect(await dan.does(projectFreshness)).toMatchObject({ state: 'failed', error: KEPT_OFF_WORDS })
  const out = join(tempFolder(), 'notes')
  for (const read of [archiveProject, bundleCreate, projectExport, publishToVault])
    expect(await dan.does(root => read(root, { out }))).toMatchObject(refused(expect.stringContaining(KEPT_OFF_WORDS)))
  await shareWithDan('write')
  clearVaultJwt()
  expect(await dan.does(projectFreshness)).toMatchObject({ state: 'up-to-date' })
  expect(await pull(dan)).toMatchObject({ ok: true })
  await cloud.change('delete-project', { project })
  expect(await pull(dan)).toMatchObject(refused(REMOTE_GONE_WORDS))
})

test.each<[string, string, (root: string) => Promise<object>]>([
  ['pull', '/pieces', root => syncNow(root)],
  ['push', '/land', pushNow],
])('a %s whose vault falls silent in the middle is given up', async (what, path, go) => {
  await cloud.clear()
  forgetReachability()
  const [eva, fay] = await sharedProject(cloud, what, { 'a.txt': 'a' }, 'Eva', 'Fay')
  await send(eva, { 'a.txt': 'of eva' })
  fay.write('b.txt', 'of fay')
  await fay.does(root => saveNow(root))
  await cloud.clear()
  await cloud.rule({ service: 'vault', path, delayMs: 600_000 })
  vi.stubEnv('VELLORAN_PACE', '0.05')
  const going = fay.does(go)
  await expect.poll(cloud.requests).toContainEqual(expect.objectContaining({ path: expect.stringContaining(path) }))
  await cloud.rule({ service: 'vault', delayMs: 600_000 })
  expect(await going).toMatchObject({ ok: false, code: 'unreachable' })
  vi.unstubAllEnvs()
})
