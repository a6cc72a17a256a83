import { beforeAll, expect, test, vi } from 'vitest'
import { startCloud } from '../../../../test/support/cloud.ts'
import { duringFlush } from '../../../../test/support/meanwhile.ts'
import { RESIDENT_ENGINE } from '../../../../test/support/real-copy.ts'
import { type SharedCopy, sharedProject } from '../../../../test/support/shared-project.ts'
import { createBranch } from '../../history/branches.ts'
import { setViewRules } from '../../history/view-rules-file.ts'
import { startVault } from '../../start.ts'
import { heldOutOfSaves } from '../clashes/beside/held-out-of-saves.ts'
import {
  endOldSettleFirst,
  readSettleFirst,
  settleFirstCopies,
  writeSettleFirst,
} from '../clashes/beside/settle-first-record.ts'
import { readSuperposed } from '../clashes/beside/superposition-record.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { awaitOurPush } from '../transfer/await-our-push.ts'
import { pushNow } from '../transfer/push-now.ts'
import { syncOnce } from '../transfer/sync-once.ts'
import { switchBranch } from './branch-switch.ts'
import { settleFirstPush } from './settle-first.ts'

vi.mock('../../../base/flush-to-disk.ts', { spy: true })

const cloud = await startCloud()
let ann: SharedCopy
let bob: SharedCopy

beforeAll(async () => {
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
  const files = { 'a.txt': 'start\n', 'b.txt': 'start\n' }
  ;[ann, bob] = await sharedProject(cloud, 'Plans', files, 'Ann', 'Bob')
  ann.write('a.txt', "ann's\n")
  ann.write('b.txt', "ann's\n")
  await ann.does(root => saveNow(root, 'by ann'))
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
})

test("others' versions are laid beside first; the settled files are then pushed without a clash", async () => {
  bob.write('a.txt', "bob's\n")
  await bob.does(root => saveNow(root, 'by bob'))
  bob.write('b.txt', "bob's, not saved\n")
  let heldOut: string[] = []
  duringFlush('velloran-tmp', () => void (heldOut = settleFirstCopies(bob.root)))
  const first = await bob.does(settleFirstPush)
  // Before the first of them lies there: a save meanwhile, or after a kill, would send them.
  expect(heldOut).toEqual(['a~ann.txt', 'b~ann.txt'])
  expect(first).toMatchObject({
    ok: false,
    code: 'would_clash',
    clashes: ['a.txt', 'b.txt'],
    beside: ['a~ann.txt', 'b~ann.txt'],
    error: expect.stringMatching(
      /^2 files were changed by someone else too\. Their version is beside yours \(a~ann\.txt, b~ann\.txt\)/,
    ),
  })
  expect([bob.read('a.txt'), bob.read('a~ann.txt'), bob.read('b.txt')]).toEqual([
    "bob's\n",
    "ann's\n",
    "bob's, not saved\n",
  ])
  expect(await heldOutOfSaves(bob.root)).toEqual(['a~ann.txt', 'b~ann.txt'])

  bob.write('a.txt', "ann's and bob's\n")
  bob.write('b~ann.txt', "ann's, with notes\n")
  expect(await bob.does(settleFirstPush)).toMatchObject({ ok: true, settled: ['a.txt', 'b.txt'], push: { ok: true } })
  expect([bob.read('a~ann.txt'), bob.read('b~ann.txt'), bob.read('b~kept.txt')]).toEqual([
    null,
    null,
    "ann's, with notes\n",
  ])
  await ann.does(root => syncOnce(root))
  expect([ann.read('a.txt'), ann.read('b.txt')]).toEqual(["ann's and bob's\n", "bob's, not saved\n"])
  expect(readSuperposed(ann.root).paths).toEqual({})
})

test('a settling that nobody went on with ends after a week, and its copies go', async () => {
  bob.write('a~ann.txt', 'x\n')
  const besideHash = { 'a~ann.txt': '73cb3858a687a8494ca3323053016282f3dad39d42cf62ca4e79dda2aac7d9ac' }
  const record = { against: 'a'.repeat(64), paths: ['a.txt'], beside: ['a~ann.txt'], besideHash, at: Date.now() }
  writeSettleFirst(bob.root, record)
  expect(await bob.does(root => saveNow(root))).toMatchObject({
    saved: false,
    heldOut: [{ path: 'b~kept.txt' }, { path: 'a~ann.txt' }],
  })
  expect(readSettleFirst(bob.root, Date.now() + 6 * 86_400_000)).toEqual(record)
  endOldSettleFirst(bob.root, Date.now() + 8 * 86_400_000)
  expect([bob.read('a~ann.txt'), readSettleFirst(bob.root)]).toEqual([null, null])

  bob.write('a~ann.txt', 'x\n')
  writeSettleFirst(bob.root, { ...record, at: Date.now() - 8 * 86_400_000 })
  await bob.does(settleFirstPush)
  expect(bob.read('a~ann.txt')).toBeNull()
})

test("one's own change that the vault merged is not somebody else's", async () => {
  bob.write('b.txt', 'by bob again\n')
  await bob.does(root => saveNow(root, 'by bob again'))
  expect(await bob.does(pushNow)).toMatchObject({ ok: true })
  ann.write('a.txt', 'by ann again\n')
  await ann.does(root => saveNow(root, 'by ann again'))
  await cloud.switches({ pushes: { times: 1, whenBehind: 'later' } })
  expect(await ann.does(pushNow)).toMatchObject({ ok: true, accepted: true })
  await ann.does(awaitOurPush)
  ann.write('a.txt', 'and again\n')
  expect(await ann.does(settleFirstPush)).toMatchObject({ ok: true, settled: [] })
})

test('what others push after a file was settled is laid beside it again', async () => {
  const push = async (text: string) => {
    ann.write('a.txt', text)
    await ann.does(root => saveNow(root, 'by ann'))
    expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  }
  await bob.does(root => syncOnce(root))
  await push('third\n')
  bob.write('a.txt', 'mine\n')
  for (const text of ['fourth\n', undefined]) {
    expect(await bob.does(settleFirstPush)).toMatchObject({ code: 'would_clash', clashes: ['a.txt'] })
    if (text) await push(text)
  }
  // The settled file would be in no save.
  setViewRules(bob.root, ['/a.txt'])
  expect(await bob.does(settleFirstPush)).toMatchObject({ ok: false, code: 'out_of_view' })
  setViewRules(bob.root, [])
  expect(await bob.does(settleFirstPush)).toMatchObject({ ok: true, settled: ['a.txt'] })
})

test('a branch that the vault has not seen yet goes there as it is, whatever is to be settled elsewhere', async () => {
  writeSettleFirst(bob.root, { against: 'a'.repeat(64), paths: ['a.txt'], beside: [], at: Date.now() })
  await bob.does(root => createBranch(root, 'new'))
  expect(await bob.does(root => switchBranch(root, 'new'))).toMatchObject({ ok: true })
  bob.write('a.txt', 'on the new branch\n')
  await bob.does(root => saveNow(root, 'on the new branch'))
  expect(await bob.does(settleFirstPush)).toMatchObject({ ok: true, push: { changed: true } })
})
