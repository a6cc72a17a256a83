import { beforeAll, expect, test } from 'vitest'
import { startCloud } from '../../../../test/support/cloud.ts'
import { RESIDENT_ENGINE } from '../../../../test/support/real-copy.ts'
import { type SharedCopy, sharedProject } from '../../../../test/support/shared-project.ts'
import { createBranch } from '../../history/branches.ts'
import { resetForTests as forgetReach } from '../../projects/wait-for-cloud.ts'
import { startVault } from '../../start.ts'
import { runtimeOf } from '../../turns/runtime.ts'
import { mergesCleanly } from '../clashes/merges-cleanly.ts'
import { superpositionsLabelled } from '../clashes/open-clashes.ts'
import { resolveConflict } from '../clashes/resolve-conflict.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { pushNow } from '../transfer/push-now.ts'
import { mergeBranch, tipsOnVault } from './branch-merge.ts'
import { switchBranch } from './branch-switch.ts'
import { syncNow } from './pull.ts'

const UNSAFE = 'notes: today.md'

const cloud = await startCloud()
let ann: SharedCopy

beforeAll(async () => {
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
  const files = { 'a.txt': 'start\n', 'b.txt': 'start\n', [UNSAFE]: 'start\n' }
  ;[ann] = await sharedProject(cloud, 'Draft', files, 'Ann')
})

/** Saves files on a new branch, and others on main, where the copy ends. */
async function apart(branch: string, there: Record<string, string>, here: Record<string, string>): Promise<void> {
  const save = async (files: Record<string, string>) => {
    for (const [path, text] of Object.entries(files)) ann.write(path, text)
    expect(await saveNow(ann.root, `on ${branch}`)).toMatchObject({ ok: true })
  }
  expect(await createBranch(ann.root, branch)).toMatchObject({ ok: true })
  expect(await switchBranch(ann.root, branch)).toMatchObject({ ok: true })
  await save(there)
  expect(await switchBranch(ann.root, 'main')).toMatchObject({ ok: true })
  await save(here)
}

test('a branch merges into the one the copy is on; both go to the vault first', async () => {
  await apart('clean', { 'a.txt': 'clean\n' }, { 'b.txt': 'main\n' })
  expect(await mergeBranch(ann.root, 'clean')).toMatchObject({ ok: true, target: 'main' })
  expect([ann.read('a.txt'), ann.read('b.txt')]).toEqual(['clean\n', 'main\n'])
  expect(await mergeBranch(ann.root, 'main')).toEqual({ ok: false, error: 'main is the version this copy is on' })
  expect(await mergeBranch(ann.root, '--help')).toEqual({ ok: false, error: 'no version called --help' })
  await syncNow(ann.root, { revision: '1' })
  const error = 'this copy is on an older save, #1: get the newest first (`quarn pull`)'
  expect(await mergeBranch(ann.root, 'clean')).toEqual({ ok: false, target: 'main', error })
  expect(await syncNow(ann.root)).toMatchObject({ ok: true, changed: true })
})

test('a merge that the engine cannot make is not told as made', async () => {
  await apart('blocked', { 'new/x.txt': 'there\n' }, { new: 'here\n' })
  const error = expect.stringContaining('new is a file on one side and a folder on the other')
  expect(await mergeBranch(ann.root, 'blocked')).toEqual({ ok: false, target: 'main', error })
})

test("a clash keeps this branch's version at the path, and the other's aside", async () => {
  ann.write('b.txt', '1\n2\n3\n4\n')
  await saveNow(ann.root)
  const [there, here] = [
    { 'a.txt': 'there\n', 'b.txt': 'one\n2\n3\n4\n' },
    { 'a.txt': 'here\n', 'b.txt': '1\n2\n3\nfour\n' },
  ]
  await apart('clash', there, here)
  expect(await mergeBranch(ann.root, 'clash')).toMatchObject({
    ok: true,
    superposed: ['a.txt', 'b.txt'],
    detail: 'merged; 2 files are in superposition (both versions kept)',
  })
  const { open } = await superpositionsLabelled(ann.root)
  const [clash] = open
  // One person made both, on two branches. Of b.txt they changed different lines.
  expect([clash!.kept.label, clash!.versions[0]!.label]).toEqual(['main', 'clash'])
  expect(await Promise.all(open.map(clash => mergesCleanly(ann.root, clash)))).toEqual([false, true])
  expect([ann.read('a.txt'), ann.read(clash!.versions[0]!.at!)]).toEqual(['here\n', 'there\n'])
})

test('a clash that cannot be kept so waits for the person, who may take the other side', async () => {
  await apart('waits', { [UNSAFE]: 'there\n' }, { [UNSAFE]: 'here\n' })
  expect(await mergeBranch(ann.root, 'waits')).toMatchObject({
    ok: false,
    code: 'merge_conflict',
    conflictFiles: [UNSAFE],
    error: expect.stringMatching(/^waits and main changed the same file: notes: today\.md\. The merge is waiting: /),
  })
  expect(runtimeOf(ann.root)).toMatchObject({ status: 'conflict', busy: false })
  expect(await resolveConflict(ann.root, 'theirs')).toEqual({ ok: true })
  expect(ann.read(UNSAFE)).toBe('there\n')
})

test('a branch whose parents have saves that the vault lacks is pushed after them', async () => {
  ann.write('a.txt', 'not sent\n')
  expect(await saveNow(ann.root, 'on main')).toMatchObject({ saved: true })
  for (const branch of ['child', 'grandchild']) {
    expect(await createBranch(ann.root, branch)).toMatchObject({ ok: true })
    expect(await switchBranch(ann.root, branch)).toMatchObject({ ok: true })
    ann.write(`${branch}.txt`, 'new\n')
    expect(await saveNow(ann.root, `on ${branch}`)).toMatchObject({ saved: true })
  }
  expect(await tipsOnVault(ann.root, ['main'])).toBe(false)
  expect(await pushNow(ann.root)).toMatchObject({ ok: true, outcome: 'sent' })
  expect(await tipsOnVault(ann.root, ['main', 'child', 'grandchild'])).toBe(true)
})

test('without the cloud a merge is refused before anything is sent or moved', async () => {
  await apart('alone', { 'a.txt': 'alone\n' }, { 'b.txt': 'here\n' })
  await cloud.kill()
  forgetReach()
  expect(await mergeBranch(ann.root, 'alone')).toMatchObject({ ok: false, target: 'main', code: 'unreachable' })
})
