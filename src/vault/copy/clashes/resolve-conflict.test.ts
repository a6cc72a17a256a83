import { renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { beforeAll, expect, test } from 'vitest'
import { startCloud } from '../../../../test/support/cloud.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { type SharedCopy, sharedProject } from '../../../../test/support/shared-project.ts'
import { hookAnswer } from '../../agents/hook-answer.ts'
import { kelm } from '../../engine/kelm.ts'
import { createBranch } from '../../history/branches.ts'
import { readPositionNow } from '../../history/position.ts'
import { unsentBranches } from '../../history/unsent-branches.ts'
import { changeProject } from '../../projects/projects-file.ts'
import { lastPushOf } from '../../projects/push-records.ts'
import { startVault } from '../../start.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { runtimeOf } from '../../turns/runtime.ts'
import { deleteBranch } from '../moves/branch-delete.ts'
import { mergeBranch } from '../moves/branch-merge.ts'
import { switchBranch } from '../moves/branch-switch.ts'
import { syncNow } from '../moves/pull.ts'
import { restoreAsSave } from '../moves/restore-as-save.ts'
import { restoreVersion } from '../moves/restore-save.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { commitVersion } from '../saves/commit/commit.ts'
import { pushNow } from '../transfer/push-now.ts'
import { syncOnce } from '../transfer/sync-once.ts'
import { sparseSet } from '../view/sparse-set.ts'
import { readSuperposed } from './beside/superposition-record.ts'
import { mergeWaitsForPerson } from './merging/waiting-merge.ts'
import { abortMerge, resolveConflict } from './resolve-conflict.ts'
import { settleSuperposition } from './settle.ts'

/** A name that no record of the project may hold, so that its clash cannot be kept side by side. */
const FILE = 'notes: today.md'

const cloud = await startCloud()
let ann: SharedCopy
let bob: SharedCopy

beforeAll(async () => {
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
  const files = { [FILE]: 'start\n', 'a.log': 'start\n' }
  ;[ann, bob] = await sharedProject(cloud, 'Diary', files, 'Ann', 'Bob')
})

/** Both change the file; Bob's push then stops at the clash. */
async function clash(anns: string, bobs: string): Promise<void> {
  await bob.does(root => syncOnce(root))
  ann.write(FILE, anns)
  bob.write(FILE, bobs)
  await ann.does(root => saveNow(root, 'by ann'))
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  await bob.does(root => saveNow(root, 'by bob'))
  expect(await bob.does(pushNow)).toMatchObject({ ok: false, outcome: 'conflict', conflictFiles: [FILE] })
  expect(bob.does(runtimeOf)).toMatchObject({
    status: 'conflict',
    detail: `${FILE} changed here and on the other side`,
  })
}

/** The same in a project of its own, whose second copy has the merge. */
async function clashIn(name: string): Promise<[SharedCopy, SharedCopy]> {
  const copies = await sharedProject(cloud, name, { [FILE]: 'start\n' }, 'Ann', 'Bob')
  const [a, b] = copies
  a.write(FILE, 'a\n')
  b.write(FILE, 'b\n')
  for (const copy of [a, b]) await copy.does(root => saveNow(root, 'changed'))
  expect(await a.does(pushNow)).toMatchObject({ ok: true })
  expect(await b.does(pushNow)).toMatchObject({ ok: false, outcome: 'conflict' })
  return [a, b]
}

const settled = async (choice: 'mine' | 'theirs' | 'file') => {
  expect(await bob.does(root => resolveConflict(root, choice))).toEqual({ ok: true })
  expect(bob.does(runtimeOf)).toMatchObject({ status: 'ready', busy: false })
  await ann.does(root => syncOnce(root))
  return [ann.read(FILE), bob.read(FILE)]
}

test('a clash that cannot be kept side by side waits until a person ends it', async () => {
  await clash('ann 1\n', 'bob 1\n')
  expect(await bob.does(mergeWaitsForPerson)).toBe(true)
  const narrowed = await bob.does(root => sparseSet(root, { mode: 'exclude', set: ['raw'] }))
  expect(narrowed).toMatchObject({ code: 'merge_pending', error: expect.stringContaining('a merge is waiting here') })
  // Whoever works on the copy may be about to end it.
  const asked = (root: string) => Promise.race([mergeWaitsForPerson(root), wait(500, 'no answer')])
  const meanwhile = bob.does(root => holdingCopy(root, async () => ({ told: await asked(root) })))
  expect(await meanwhile).toEqual({ told: 'no answer' })
  expect(readSuperposed(bob.root).paths).toEqual({})
  bob.write('b.txt', 'b')
  const half = bob.does(root => commitVersion(root, 'half of it', { paths: ['b.txt'], offline: true }))
  expect(await half).toMatchObject({ ok: false, out: expect.stringContaining('in conflict') })
  const ends = { client: 'codex', harness: 'codex', event: 'Stop', kind: 'end', session: 's', cwd: bob.root } as const
  expect(await bob.does(() => hookAnswer(ends, { sessions: [] }))).toEqual({
    message: expect.stringMatching(/`quarn commit` saves them once `quarn resolve` has ended the merge that waits\.$/),
  })
  rmSync(`${bob.root}/b.txt`)
  expect(await bob.does(root => resolveConflict(root, 'file'))).toEqual({
    ok: false,
    error: `${FILE} still has the marked lines in it, fix them first or pick a side`,
  })
  bob.write(FILE, 'ann and bob\n=======\n1\n')
  expect(await bob.does(root => resolveConflict(root, 'file'))).toMatchObject({ ok: false })
  bob.write(FILE, 'ann and bob 1\n')
  expect(await settled('file')).toEqual(['ann and bob 1\n', 'ann and bob 1\n'])

  await clash('ann 2\n', 'bob 2\n')
  // Ending the merge saves nothing else, also where a save of everything was refused before.
  bob.write('half.txt', 'half done')
  expect(await bob.does(root => saveNow(root))).toMatchObject({ ok: false })
  expect(await settled('mine')).toEqual(['bob 2\n', 'bob 2\n'])
  expect([ann.read('half.txt'), bob.read('half.txt')]).toEqual([null, 'half done'])
  await clash('ann 3\n', 'bob 3\n')
  bob.write(FILE, `${bob.read(FILE)}half done\n`)
  expect(await settled('theirs')).toEqual(['ann 3\n', 'ann 3\n'])
  expect(bob.read('notes: today~kept.md')).toMatch(/half done/)
})

test('a merge can be undone, and comes again with the next push', async () => {
  await clash('ann 4\n', 'bob 4\n')
  expect(await bob.does(abortMerge)).toEqual({ ok: true })
  expect([bob.read(FILE), bob.read(`${FILE}~mine`)]).toEqual(['bob 4\n', null])
  const error = `${FILE} changed here and on the other side`
  expect(await bob.does(root => syncNow(root))).toMatchObject({ ok: false, error })
  expect(await bob.does(abortMerge)).toEqual({ ok: true })
  expect(await bob.does(pushNow)).toMatchObject({ outcome: 'conflict' })
  expect(await settled('mine')).toEqual(['bob 4\n', 'bob 4\n'])
})

test('a save is told as made, also where sending it meets a clash; then nothing ends the merge but its person', async () => {
  await bob.does(root => syncOnce(root))
  ann.write(FILE, 'ann 5\n')
  bob.write(FILE, 'bob 5\n')
  await ann.does(root => saveNow(root, 'by ann'))
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  const sendsBySelf = (on?: true) => bob.does(root => changeProject(root, record => void (record.autoPush = on)))
  sendsBySelf(true)
  const notSent = `${FILE} changed here and on the other side`
  expect(await bob.does(root => saveNow(root, 'by bob'))).toMatchObject({ ok: true, saved: true, notSent })
  sendsBySelf()
  const { revision } = (await bob.does(readPositionNow))!
  const waits = { ok: false, error: 'a merge is waiting: end it first (`quarn resolve`)' }
  expect(await bob.does(root => restoreVersion(root, revision))).toEqual(waits)
  expect(await bob.does(root => restoreAsSave(root, 1))).toEqual(waits)
  expect(await bob.does(root => createBranch(root, 'side'))).toMatchObject({ ok: true })
  expect(await bob.does(root => switchBranch(root, 'side'))).toEqual(waits)
  expect(await settled('mine')).toEqual(['bob 5\n', 'bob 5\n'])
})

test.each<[string, (root: string) => Promise<unknown>]>([
  ['by one’s own side', root => resolveConflict(root, 'mine')],
  ['undone', abortMerge],
])('what a merge marked is sent to nobody under another name once that is ended %s', async (_, end) => {
  const [a, b] = await clashIn(`Moved ${_}`)
  renameSync(join(b.root, FILE), join(b.root, 'today.md'))
  b.write('today.md', `# Today\n${b.read('today.md')}`)
  b.write('marks.md', '<<<<<<< mine\nsome text\n=======\nanother\n>>>>>>> theirs\n')
  expect(await b.does(root => resolveConflict(root, 'file'))).toEqual({
    ok: false,
    error: `today.md has the marked lines of ${FILE} in it, fix them first or pick a side`,
  })
  expect(await b.does(end)).toEqual({ ok: true })
  expect(await b.does(root => saveNow(root, 'all'))).toMatchObject({ ok: true })
  await b.does(pushNow)
  if (await b.does(mergeWaitsForPerson)) await b.does(root => resolveConflict(root, 'mine'))
  await a.does(root => syncOnce(root))
  expect([FILE, 'today.md', 'marks.md'].map(a.read)).toEqual(['b\n', null, expect.stringContaining('some text')])
  expect(b.read('today.md')).toMatch(/^# Today\n<{7}/)
})

test('a clash that others settled stays settled, though somebody asks to settle it while a merge waits', async () => {
  const copies = await sharedProject(cloud, 'Settled', { [FILE]: 'start\n', 'c.txt': 'start\n' }, 'Ann', 'Bob')
  const [a, b] = copies
  const bothWrite = async (path: string) => {
    for (const copy of [a, b]) {
      copy.write(path, `${copy.name}\n`)
      await copy.does(root => saveNow(root, 'changed'))
    }
  }
  await bothWrite('c.txt')
  expect([await a.does(pushNow), await b.does(pushNow)]).toMatchObject([{ ok: true }, { ok: true }])
  await a.does(root => syncNow(root))
  expect(await a.does(root => settleSuperposition(root, [], 'kept'))).toMatchObject({ ok: true, settled: ['c.txt'] })
  await bothWrite(FILE)
  expect([await a.does(pushNow), await b.does(pushNow)]).toMatchObject([{ ok: true }, { outcome: 'conflict' }])
  expect(await b.does(root => settleSuperposition(root, [], 'mine'))).toMatchObject({ ok: false })
  expect(readSuperposed(b.root).paths).toEqual({})
})

test('the same where a process was killed right after the merge, and the next save keeps both versions', async () => {
  const [a, b] = await sharedProject(cloud, 'Killed', { 'a.txt': 'start\n' }, 'Ann', 'Bob')
  for (const copy of [a, b]) {
    copy.write('a.txt', `${copy.name}\n`)
    await copy.does(root => saveNow(root, 'changed'))
  }
  expect(await a.does(pushNow)).toMatchObject({ ok: true })
  await b.does(root => kelm(root, ['sync']))
  renameSync(join(b.root, 'a.txt'), join(b.root, 'today.md'))
  expect(b.read('today.md')).toContain('<<<<<<<')
  expect(await b.does(root => saveNow(root, 'all'))).toMatchObject({ ok: true })
  expect(await b.does(pushNow)).toMatchObject({ ok: true })
  await a.does(root => syncNow(root))
  expect([a, b].map(({ read }) => [read('a.txt'), read('today.md')])).toEqual([
    ['Ann\n', null],
    ['Bob\n', expect.stringContaining('<<<<<<<')],
  ])
})

test('a merge in a folder of this computer alone needs no vault to end, or to be undone', async () => {
  const copy = realCopy(ann, 'alone')
  copy.save('first', { 'a.txt': 'first\n' })
  copy.kelm('branch', 'create', 'side')
  copy.kelm('branch', 'switch', 'side')
  copy.save('theirs', { 'a.txt': 'theirs\n', 'b.txt': 'theirs\n', 'c.txt': 'theirs\n' })
  copy.kelm('branch', 'switch', 'main')
  copy.save('mine', { 'a.txt': 'mine\n' })
  copy.kelm('branch', 'merge', 'side')
  // Nor is anything lost that was written since into files that did not clash.
  copy.write({ 'b.txt': 'theirs\ntyped since\n', 'd.txt': 'new\n' })
  expect(await ann.does(() => abortMerge(copy.root))).toEqual({ ok: true })
  const left = ['b.txt', 'b~kept.txt', 'c.txt', 'c~kept.txt', 'd.txt'].map(copy.text)
  expect(left).toEqual([null, 'theirs\ntyped since\n', null, null, 'new\n'])
  expect(await ann.does(() => abortMerge(copy.root))).toMatchObject({ ok: false })
  copy.kelm('branch', 'merge', 'side')
  copy.write({ 'a.txt': 'both\n' })
  expect(await ann.does(() => resolveConflict(copy.root, 'file'))).toEqual({ ok: true })
  expect(copy.saved('a.txt')).toBe('both\n')
  expect(lastPushOf(copy.root).unsentSince).toBeNull()
})

test('a version is never set aside where the never-share list would keep it out of the save', async () => {
  await bob.does(root => syncOnce(root))
  bob.write('.quarnignore', '*.log\n')
  ann.write('a.log', 'ann\n')
  bob.write('a.log', 'bob\n')
  await ann.does(root => saveNow(root, 'by ann'))
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  await bob.does(root => saveNow(root, 'by bob'))
  expect(await bob.does(pushNow)).toMatchObject({ outcome: 'conflict', conflictFiles: ['a.log'] })
  // Nor where the file was written to since the merge stopped at it.
  bob.write('.quarnignore', '')
  bob.write('a.log', 'typed since\n')
  expect(await bob.does(pushNow)).toMatchObject({ outcome: 'conflict', conflictFiles: ['a.log'] })
  expect(bob.read('a.log')).toBe('typed since\n')
  expect(await bob.does(root => resolveConflict(root, 'mine'))).toEqual({ ok: true })
  expect([bob.read('a.log'), bob.read('a~kept.log')]).toEqual(['bob\n', 'typed since\n'])
  bob.write('.quarnignore', '')
  await ann.does(root => syncOnce(root))
  expect(ann.read('a.log')).toBe('bob\n')
})

test('a branch that others deleted while its merge waited counts as sent once the merge is', async () => {
  const copies = await sharedProject(cloud, 'Gone', { [FILE]: 'start\n' }, 'Ann', 'Bob')
  const [a, b] = copies
  const saved = async (text: string) => {
    b.write(FILE, text)
    expect(await b.does(root => saveNow(root, text))).toMatchObject({ saved: true })
    expect(await b.does(pushNow)).toMatchObject({ ok: true })
  }
  await b.does(root => createBranch(root, 'side'))
  await b.does(root => switchBranch(root, 'side'))
  await saved('side\n')
  await b.does(root => switchBranch(root, 'main'))
  await saved('main\n')
  expect(await b.does(root => mergeBranch(root, 'side'))).toMatchObject({ code: 'merge_conflict' })
  expect(await a.does(root => deleteBranch(root, 'side'))).toMatchObject({ ok: true })
  await b.does(pushNow)
  expect(await b.does(unsentBranches)).toEqual([{ name: 'side', deleted: true }])
  expect(await b.does(root => resolveConflict(root, 'mine'))).toEqual({ ok: true })
  expect(await b.does(unsentBranches)).toEqual([])
})

test.each<[string, (root: string) => Promise<unknown>, string | null]>([
  ['by one’s own side', root => resolveConflict(root, 'mine'), 'b\n'],
  ['by the other side', root => resolveConflict(root, 'theirs'), 'a\n'],
  ['as it is', root => resolveConflict(root, 'file'), null],
  ['undone', abortMerge, 'b\n'],
])('a merge ends %s also where the clashing file went into a folder of its name', async (_, end, text) => {
  const [, b] = await clashIn(`Into ${text} ${_}`)
  rmSync(join(b.root, FILE))
  b.write(`${FILE}/in it`, 'own')
  expect(await b.does(end)).toEqual({ ok: true })
  expect(await b.does(mergeWaitsForPerson)).toBe(false)
  expect(b.read(FILE)).toBe(text)
  expect([b.read(`${FILE}/in it`), b.read('notes: today~kept.md/in it')]).toContain('own')
})
