/*
 * Drives pushes end to end: one test cloud serves two copies of a shared project, Ann's and Bob's,
 * and the tests save in them, push, and compare outcomes, files and push records. A typical test
 * saves, tells the cloud how to answer the next push, pushes, and checks what the copy remembers.
 * Where something has to happen during a push, the cloud holds the request until the test lets it
 * go on. Only the cloud is cleared between tests: the folders, branches and unsent saves carry
 * over, so the order of the tests matters. The last one kills the cloud and has to stay last.
 */
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { startCloud } from '../../../../test/support/cloud.ts'
import { RESIDENT_ENGINE } from '../../../../test/support/real-copy.ts'
import { type SharedCopy, sharedProject } from '../../../../test/support/shared-project.ts'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { forgetVaultJwt, vaultJwt } from '../../cloud/vault-tokens.ts'
import { positionMemo } from '../../engine/copy-memos.ts'
import { pushRun } from '../../engine/output/push-output.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { relocateProject } from '../../folders/move-project.ts'
import { createBranch } from '../../history/branches.ts'
import { unsentSince } from '../../history/outgoing.ts'
import { readPosition, readPositionNow } from '../../history/position.ts'
import { unsentBranches } from '../../history/unsent-branches.ts'
import { lastPushOf, markPendingVerdict } from '../../projects/push-records.ts'
import { resetForTests as forgetReach } from '../../projects/wait-for-cloud.ts'
import { uninstallLocal } from '../../publishing/delete-local-copy.ts'
import { republishFresh } from '../../publishing/republish.ts'
import { startVault } from '../../start.ts'
import { runtimeOf } from '../../turns/runtime.ts'
import { stopWatcher } from '../../watching/folder-watch.ts'
import { followTick } from '../../watching/retry-pushes.ts'
import { superpositionsOf } from '../clashes/open-clashes.ts'
import { settleSuperposition } from '../clashes/settle.ts'
import { switchBranch } from '../moves/branch-switch.ts'
import { syncNow } from '../moves/pull.ts'
import { restoreFile } from '../moves/restore-file.ts'
import { restoreVersion } from '../moves/restore-save.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { commitPaths } from '../saves/commit-paths.ts'
import { pushOwed } from '../saves/one-save.ts'
import { pendingRevision } from './accepted-push.ts'
import { noteSent, setAutoPush } from './auto-push.ts'
import { awaitOurPush } from './await-our-push.ts'
import { pushNow } from './push-now.ts'
import { waitForVerdict } from './push-verdict.ts'
import { syncOnce } from './sync-once.ts'

const cloud = await startCloud()
let ann: SharedCopy
let bob: SharedCopy
/**
 * Counts through all tests, so the default text of a save differs from whatever an earlier test
 * left in the same file.
 */
let written = 0

beforeAll(async () => {
  // Set before the vault starts and before the copies are made, so that both already run with
  // these settings.
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
  ;[ann, bob] = await sharedProject(cloud, 'Plans', { 'a.txt': 'a\n' }, 'Ann', 'Bob')
  // What is sent and saved by itself after a while would come between the steps of a test that takes longer.
  pushOwed.clear()
  for (const { root } of [ann, bob]) stopWatcher(root)
})

// A test may end before its `times: 3` refusals are used up, or while merges are still set to
// wait. Without this the next push would meet them.
beforeEach(() => cloud.clear())

/**
 * Checks the save itself, so a broken preparation shows here and not as a puzzling push outcome
 * later. Where saves are sent by themselves, the promise also covers the sending; tests that hold
 * the push therefore keep it and await it only after `goOn`.
 */
async function save(copy: SharedCopy, path: string, text = `line ${++written}\n`): Promise<void> {
  copy.write(path, text)
  expect(await copy.does(root => saveNow(root, `writes ${path}`))).toMatchObject({ saved: true })
}

test('a push tells what it sent, and two at once are not made', async () => {
  // Nothing has been saved since the project was shared, so the push succeeds with a count of 0
  // and `changed` stays false.
  expect(await ann.does(pushNow)).toMatchObject({ ok: true, changed: false, outcome: 'nothing', pushed: 0 })
  await save(ann, 'ann.txt')
  // Both start before either can end. The second neither queues nor fails on the engine: it is
  // turned away as busy, and the first sends the save.
  const both = await ann.does(root => Promise.all([pushNow(root), pushNow(root)]))
  expect(both).toMatchObject([
    { ok: true, changed: true, outcome: 'sent', pushed: 1, sent: { fragments: 1, bytes: 7 } },
    { ok: false, changed: false, outcome: 'busy', code: 'already_running' },
  ])
})

test('a push of somebody who signed out asks them to sign in', async () => {
  // The token is removed in the same call that pushes, so the push sees it missing. No later test
  // puts it back: they rely on `does` setting up the person again for another call.
  const push = await ann.does(root => {
    delete process.env.VELLORAN_TOKEN
    return pushNow(root)
  })
  expect(push).toMatchObject({ ok: false, code: 'signed_out' })
})

test('saves beside those of others are merged by the vault, and the copy stands on the merged save', async () => {
  // Ann's push above put ann.txt on the vault and Bob has not fetched it, so his save lies beside
  // hers. The vault joins the two, and his copy moves on to the result, which is how ann.txt
  // reaches him.
  await save(bob, 'bob.txt')
  expect(await bob.does(pushNow)).toMatchObject({ ok: true, outcome: 'fast-forwarded' })
  expect(bob.read('ann.txt')).toBe(ann.read('ann.txt'))
})

test('a push that the vault merges later keeps the copy where it is until the verdict', async () => {
  // Ann lacks Bob's save, so `whenBehind` applies to her push. With `landAfterMs: null` no merge
  // comes by itself: it waits for the `land` change further down, which lets the test look at the
  // time in between.
  await cloud.switches({ pushes: { times: 1, whenBehind: 'later' }, landAfterMs: null })
  await save(ann, 'ann.txt')
  const push = await ann.does(pushNow)
  expect(push).toMatchObject({ ok: true, accepted: true, save: expect.stringMatching(/^[0-9a-f]{64}$/) })
  expect(pendingRevision(ann.root)).toBe(push.save)
  // The sync succeeds but moves nothing. Bringing in others' saves now would shift the copy off
  // the save that the vault is still to merge.
  expect(await ann.does(root => syncOnce(root))).toMatchObject({ ok: true, changed: false, merged: false })
  expect(ann.read('bob.txt')).toBeNull()
  // Until then others' saves still wait, also once nobody waits for the verdict.
  markPendingVerdict(ann.root, null)
  // 1 is a time that no real check would write. Finding it unchanged afterwards shows that the
  // sync left the mark alone, and so did not take the copy for up to date.
  runtimeOf(ann.root).behindAt = 1
  expect(await ann.does(root => syncNow(root))).toMatchObject({ ok: true, changed: false })
  expect(runtimeOf(ann.root).behindAt).toBe(1)

  const verdict = ann.does(root => waitForVerdict(root, push.save!, 30_000))
  // Comes a second late so that the wait for the verdict is already under way when the merge
  // lands. The opposite order has a test of its own below.
  setTimeout(() => void cloud.change('land', {}), 1000)
  expect(await verdict).toMatchObject({ verdict: 'merged' })
  // Has to be over before the sync: with the push settled, the sync may move the copy, bob.txt
  // arrives and the pending save is forgotten.
  await ann.does(awaitOurPush)
  expect(await ann.does(root => syncOnce(root))).toMatchObject({ ok: true, changed: true })
  expect([ann.read('bob.txt'), pendingRevision(ann.root)]).toEqual([bob.read('bob.txt'), null])
})

test('when both added one file, the vault keeps both, and each goes on seeing their own', async () => {
  // Brings Bob up to Ann's last save, so that both.txt is the one thing the two add differently.
  await bob.does(root => syncOnce(root))
  await save(ann, 'both.txt', "ann's\n")
  await save(bob, 'both.txt', "bob's\n")
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  await cloud.switches({ pushes: { times: 1, whenBehind: 'later' }, landAfterMs: null })
  const push = await bob.does(pushNow)
  expect(push).toMatchObject({ ok: true, accepted: true })
  const verdict = bob.does(root => waitForVerdict(root, push.save!, 30_000))
  setTimeout(() => void cloud.change('land', {}), 1000)
  // The merge does not fail over the file: the verdict names it as held in two versions. The syncs
  // that follow must not replace either person's own text with the other's.
  expect(await verdict).toMatchObject({ verdict: 'superposed', paths: ['both.txt'] })
  for (const copy of [ann, bob]) expect(await copy.does(root => syncOnce(root))).toMatchObject({ ok: true })
  expect([ann.read('both.txt'), bob.read('both.txt')]).toEqual(["ann's\n", "bob's\n"])
  expect(bob.does(superpositionsOf).open).toMatchObject([{ path: 'both.txt', here: expect.stringMatching(/both~bob/) }])
  expect(await bob.does(root => settleSuperposition(root, [], 'mine'))).toMatchObject({ ok: true, pushed: true })
})

// Pairs the words of a refusing vault with the outcome they must lead to. The action list has to
// end before the bracketed save, giving `build, test`, and the words about another account have to
// end before ` for more`. Words that match nothing known come back as they are, with outcome
// `failed` and not `refused`, since trying again may help.
test.each([
  [
    'main takes a save only once its required actions have passed: build, test (save 0123abcd).',
    {
      outcome: 'refused',
      code: 'required_actions',
      error: expect.stringMatching(/passed: build, test\. Your saves stay/),
    },
  ],
  [
    'this save brings back a.txt, b.txt, erased from history: name them to bring them back',
    { outcome: 'refused', code: 'obliterated', paths: ['a.txt', 'b.txt'] },
  ],
  ['main is protected on this project', { outcome: 'refused', code: 'main_protected' }],
  [
    'Failed to store fragments, remote error: Not authorized to access repository',
    { outcome: 'refused', code: 'no_write' },
  ],
  ['could not answer; try again', { outcome: 'failed', code: 'vault_busy' }],
  [
    'we detected another free account pushing from this computer. See https://velloran.example/free for more',
    {
      outcome: 'refused',
      error: 'we detected another free account pushing from this computer. See https://velloran.example/free',
    },
  ],
  ['something else', { outcome: 'failed', error: expect.stringMatching(/something else$/) }],
])('a refused push says why: %s', async (refuse, outcome) => {
  // Without a new save there might be nothing to send, and the refusal would not be met.
  await save(ann, 'ann.txt')
  // Three refusals, so that a further try within the same push would meet the same words and not
  // slip through.
  await cloud.switches({ pushes: { times: 3, refuse } })
  expect(await ann.does(pushNow)).toMatchObject({ ok: false, changed: false, ...outcome })
})

test('a push that follows a save by itself says why it was refused, too', async () => {
  ann.does(root => setAutoPush(root, true))
  // Changes the file and saves it, then hands back what the save says about its own upload. With
  // automatic sending on, that sentence comes from `pushFailDetail`, not from the outcome of a
  // push somebody asked for.
  const notSent = async () => {
    ann.write('ann.txt', `line ${++written}\n`)
    return (await ann.does(root => saveNow(root))).notSent
  }
  await cloud.change('refuse-pushes', { email: 'ann@example.com', reason: 'your plan is full' })
  expect(await notSent()).toBe('saved here, but the upload was refused: your plan is full')
  // Lifts the refusal of the account first. Otherwise it could still be the reason given, and the
  // protected branch would not be what is tested.
  await cloud.change('refuse-pushes', { email: 'ann@example.com', reason: null })
  await cloud.switches({ pushes: { times: 3, refuse: 'main is protected on this project' } })
  expect(await notSent()).toMatch(/^saved here, but the upload was refused: main is protected .* put them on a branch/)
  // Switched off before the cloud is cleared, so that no automatic try succeeds in between and
  // removes the detail that the next check reads.
  ann.does(root => setAutoPush(root, false))
  await cloud.clear()
  expect(runtimeOf(ann.root).detail).toMatch('main is protected')
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  // A push that succeeds has to take the old refusal away, or the project would go on showing it
  // after everything was sent.
  expect(runtimeOf(ann.root).detail).toBeUndefined()
})

test('somebody whom the hub refused a moment ago, and who may push by now, pushes', async () => {
  await save(bob, 'bob.txt')
  await cloud.rule({ path: '/token/scoped', times: 1, status: 403, json: { ok: false } })
  await bob.does(async root => {
    // Without the held token a new one must be asked for, which uses up the single 403. The push
    // that follows must ask again and not go by the refusal just remembered.
    forgetVaultJwt(repoIdAt(root))
    expect(await vaultJwt(repoIdAt(root))).toBeNull()
    expect(await pushNow(root)).toMatchObject({ ok: true })
  })
})

test('a vault that hides the project from whoever may not push its main branch is understood', async () => {
  await save(bob, 'bob.txt')
  // The engine's words only say that the repository could not be loaded. It is this answer,
  // protected and not open to Bob, that turns them into `main_protected`.
  await cloud.rule({ path: '/api/vault/protect', status: 200, json: { ok: true, protected: true, you: false } })
  await cloud.switches({ pushes: { times: 3, refuse: 'Failed to load repository metadata' } })
  expect(await bob.does(pushNow)).toMatchObject({ outcome: 'refused', code: 'main_protected' })
})

test('edits that stand in the way of a push are named', async () => {
  await bob.does(root => syncOnce(root))
  await save(ann, 'a.txt')
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  await save(bob, 'bob.txt')
  bob.write('a.txt', 'not saved\n')
  // Makes the vault leave the merge to Bob's copy. Merging there would write Ann's a.txt over his
  // unsaved text, so the push has to stop, name the file and leave it as it is.
  await cloud.switches({ pushes: { times: 3, whenBehind: 'diverged' } })
  expect(await bob.does(pushNow)).toMatchObject({
    outcome: 'failed',
    error: 'save first: you have unsaved changes to a.txt, which the incoming version also changes',
  })
  expect(bob.read('a.txt')).toBe('not saved\n')
})

test('whoever saves while a vault keeps a push waiting does not wait, and that save is still to be sent', async () => {
  await ann.does(root => syncOnce(root))
  await save(ann, 'ann.txt')
  // Holds the request that lands the push for up to a minute, far longer than the steps in between
  // need. `pushHeld` waits until the push has got there, and `goOn` lets it through.
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  const pushing = ann.does(pushNow)
  await cloud.pushHeld()
  await save(ann, 'ann.txt')
  await cloud.goOn()
  expect(await pushing).toMatchObject({ ok: true, pushed: 1 })
  // The push that ended sent only the save made before it. Clearing the mark at its end would
  // forget the second save, which the next push then counts as its 1.
  expect(lastPushOf(ann.root).unsentSince).not.toBeNull()
  expect(await ann.does(pushNow)).toMatchObject({ ok: true, pushed: 1 })
  expect(lastPushOf(ann.root).unsentSince).toBeNull()
})

test.each<[string, (root: string) => Promise<unknown>]>([
  ['a save', root => saveNow(root)],
  ['a push that somebody asked for', pushNow],
])('where saves are sent by themselves, one that is made while %s is on its way goes up after it', async (_, send) => {
  await save(ann, 'ann.txt')
  ann.does(root => setAutoPush(root, true))
  // Written but not saved. With `saveNow` this is what gets saved and sent; with `pushNow` the
  // save made above goes up, and this text stays in the folder until `meanwhile` replaces it.
  ann.write('ann.txt', 'one more\n')
  await cloud.clear()
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  const sending = ann.does(send)
  await cloud.pushHeld()
  ann.write('ann.txt', 'meanwhile\n')
  expect(await ann.does(root => saveNow(root))).toMatchObject({
    saved: true,
    notSent: 'saved here, and goes up after what is being sent now',
  })
  await cloud.goOn()
  expect(await sending).toMatchObject({ ok: true })
  // What is owed is tried every 15 seconds, and such a try may be sending it.
  await expect.poll(() => lastPushOf(ann.root).unsentSince).toBeNull()
  await expect.poll(() => runtimeOf(ann.root).detail).toBeUndefined()
  ann.does(root => setAutoPush(root, false))
  // Shows that the save made meanwhile went up without being asked for: nothing is left for this
  // push.
  expect(await ann.does(pushNow)).toMatchObject({ outcome: 'nothing' })
})

test('a save made after somebody switched sending off stays here, also while an earlier one is on its way', async () => {
  ann.does(root => setAutoPush(root, true))
  await cloud.clear()
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  const sending = save(ann, 'ann.txt')
  await cloud.pushHeld()
  // Switched off while the first save is held at the vault. That one may still finish, but the end
  // of its push must not take the second save along.
  ann.does(root => setAutoPush(root, false))
  await save(ann, 'ann.txt')
  await cloud.goOn()
  await sending
  expect(lastPushOf(ann.root).unsentSince).not.toBeNull()
  expect(await ann.does(pushNow)).toMatchObject({ ok: true, pushed: 1 })
})

/** What is owed is tried every 15 seconds: one try may be under way. */
async function sentByItself(): Promise<void> {
  // Runs a tick on every poll instead of waiting for the timer, and goes by the record of what is
  // unsent, not by what the tick returns.
  const tried = async () => {
    await ann.does(root => followTick(root))
    return lastPushOf(ann.root).unsentSince
  }
  await expect.poll(tried).toBeNull()
}

test('whoever goes to an earlier save while their saves are sent is left there', async () => {
  const earlier = (await ann.does(readPositionNow))!.revision
  await save(ann, 'ann.txt')
  // Puts Ann behind, so that her push ends with a merged save to which her copy would normally
  // move.
  await save(bob, 'bob.txt')
  expect(await bob.does(pushNow)).toMatchObject({ ok: true })
  await cloud.clear()
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  const pushing = ann.does(pushNow)
  await cloud.pushHeld()
  expect(await ann.does(root => restoreVersion(root, earlier))).toEqual({ ok: true })
  await cloud.goOn()
  expect(await pushing).toMatchObject({ ok: true, outcome: 'fast-forwarded' })
  // The push has ended as `fast-forwarded`, yet the copy must stay where she went during it.
  // Moving it now would undo her choice.
  expect((await ann.does(readPositionNow))!.revision).toBe(earlier)
  expect(await ann.does(root => syncNow(root))).toMatchObject({ ok: true })
})

test('whoever sends from an earlier save gets what others have sent, too', async () => {
  const earlier = (await ann.does(readPositionNow))!.revision
  await save(ann, 'ann.txt')
  await save(bob, 'bob.txt')
  expect(await bob.does(pushNow)).toMatchObject({ ok: true })
  expect(await ann.does(root => restoreVersion(root, earlier))).toEqual({ ok: true })
  // Now the copy has to merge by itself while it stands on an earlier save than the one being
  // sent. Bob's file must come in all the same.
  await cloud.switches({ pushes: { times: 1, whenBehind: 'diverged' } })
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  expect(ann.read('bob.txt')).toBe(bob.read('bob.txt'))
})

test('what waits for a branch that its person left keeps nothing from coming to the other one', async () => {
  await save(bob, 'bob.txt')
  expect(await bob.does(pushNow)).toMatchObject({ ok: true })
  await save(ann, 'ann.txt')
  expect(await ann.does(root => createBranch(root, 'aside'))).toMatchObject({ ok: true })
  await cloud.clear()
  await cloud.switches({ pushes: { times: 1, whenBehind: 'later' }, landAfterMs: null })
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  const pushing = ann.does(pushNow)
  await cloud.pushHeld()
  expect(await ann.does(root => switchBranch(root, 'aside'))).toMatchObject({ ok: true })
  await cloud.goOn()
  expect(await pushing).toMatchObject({ ok: true, accepted: true })
  // The waiting save belongs to main, and the copy stands on `aside` by now. Were it counted here,
  // it would hold back syncs of a branch it has nothing to do with.
  expect(pendingRevision(ann.root)).toBeNull()
  await cloud.change('land', {})
  expect(await ann.does(root => switchBranch(root, 'main'))).toMatchObject({ ok: true })
  expect(await ann.does(root => syncNow(root))).toMatchObject({ ok: true })
})

test('an earlier text comes back while the cloud is silent, and is sent once that answers', async () => {
  const earlier = (await ann.does(readPositionNow))!.revision
  await save(ann, 'a.txt')
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  await cloud.clear()
  // The vault still accepts requests but leaves them without an answer for a minute. Bringing the
  // text back must succeed here regardless and leave the sending for later.
  await cloud.rule({ service: 'vault', delayMs: 60_000 })
  expect(await ann.does(root => restoreFile(root, 'a.txt', earlier))).toEqual({ ok: true })
  // It looked for a sign of life alone.
  expect((await cloud.requests()).filter(({ path }) => path.includes('/branches/'))).toEqual([])
  expect(lastPushOf(ann.root).unsentSince).not.toBeNull()
  await cloud.clear()
  // Drops what was remembered about the vault being out of reach, so that the next try asks again
  // instead of holding off.
  forgetReach()
  await sentByItself()
})

test('whoever saves while a text that came back is sent does not wait', async () => {
  const earlier = (await ann.does(readPositionNow))!.revision
  await save(ann, 'a.txt')
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  let isSent = false
  const restoring = ann.does(root => restoreFile(root, 'a.txt', earlier)).finally(() => (isSent = true))
  await cloud.pushHeld()
  await save(ann, 'ann.txt')
  // The text's upload is still held although the save above has finished, which proves that the
  // save did not wait for it.
  expect(isSent).toBe(false)
  await cloud.goOn()
  expect(await restoring).toEqual({ ok: true })
})

test.each<[string, (root: string) => Promise<object>]>([
  ['moved', root => relocateProject(root, join(tempFolder(), 'moved'))],
  ['deleted', root => uninstallLocal(root)],
  ['published anew', root => republishFresh(root, { fresh: true })],
])('a copy whose saves are being sent is %s once they are there', async (what, change) => {
  // Uses a project of its own for each case, since the copy gets moved, deleted or replaced and
  // the shared ones are needed afterwards.
  const [eva] = await sharedProject(cloud, what, { 'a.txt': 'a' }, 'Eva')
  await save(eva, 'a.txt')
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  const pushing = eva.does(pushNow)
  await cloud.pushHeld()
  const changing = eva.does(change)
  // Gives the change time to run into the held push. If it did not wait for the push, it would
  // take the folder away during the upload, and one of the two results would not be ok.
  await wait(1000)
  await cloud.goOn()
  expect([await pushing, await changing]).toMatchObject([{ ok: true }, { ok: true }])
})

test('whoever asks for a verdict after the vault has merged their save hears it at once', async () => {
  await save(bob, 'bob.txt')
  expect(await bob.does(pushNow)).toMatchObject({ ok: true })
  await save(ann, 'ann.txt')
  await cloud.switches({ pushes: { times: 1, whenBehind: 'later' }, landAfterMs: null })
  const push = await ann.does(pushNow)
  expect(push).toMatchObject({ ok: true, accepted: true })
  // The merge is over before anybody waits, so no news of it will come. The wait has to find the
  // verdict that already exists, or it would run out after 12 seconds.
  await cloud.change('land', {})
  expect(await ann.does(root => waitForVerdict(root, push.save!, 12_000))).toMatchObject({ verdict: 'merged' })
  expect(await ann.does(root => syncNow(root))).toMatchObject({ ok: true })
})

test('a clash that is settled while saves are sent is sent after them', async () => {
  await save(bob, 'both.txt', 'of bob\n')
  expect(await bob.does(pushNow)).toMatchObject({ ok: true })
  await save(ann, 'both.txt', 'of ann\n')
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  await save(ann, 'ann.txt')
  await cloud.clear()
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  const pushing = ann.does(pushNow)
  await cloud.pushHeld()
  // `pushed: false` because another push is under way: the clash is settled here at once, and its
  // save goes up afterwards.
  expect(await ann.does(root => settleSuperposition(root, ['both.txt'], 'kept'))).toMatchObject({ pushed: false })
  await cloud.goOn()
  expect(await pushing).toMatchObject({ ok: true, pushed: 1 })
  // Read without polling: by the time the running push answers, the settling has been sent too,
  // although the push counts only its own 1 save.
  expect(lastPushOf(ann.root).unsentSince).toBeNull()
  expect(runtimeOf(ann.root)).not.toHaveProperty('detail')
})

test('what waits on another branch goes along with a push that nobody asked for only where saves are sent by themselves', async () => {
  expect(await ann.does(root => createBranch(root, 'draft'))).toMatchObject({ ok: true })
  expect(await ann.does(root => switchBranch(root, 'draft'))).toMatchObject({ ok: true })
  await save(ann, 'ann.txt')
  expect(await ann.does(root => switchBranch(root, 'main'))).toMatchObject({ ok: true })
  await save(ann, 'ann.txt')
  // The mark that `pushFailure` leaves behind for a later try. It lets the tick below send main
  // without anybody asking.
  runtimeOf(ann.root).pushPending = true
  await sentByItself()
  // Main has gone up, but draft stays: sending other branches unasked is left to projects that
  // send by themselves. With that switched on, the next save takes draft along.
  expect(await ann.does(unsentBranches)).toEqual([{ name: 'draft' }])
  ann.does(root => setAutoPush(root, true))
  await save(ann, 'ann.txt')
  expect(await ann.does(unsentBranches)).toEqual([])
  ann.does(root => setAutoPush(root, false))
})

test('a save that is on its way when its person goes to another branch does not count as unsent there', async () => {
  expect(await ann.does(root => createBranch(root, 'apart'))).toMatchObject({ ok: true })
  // Makes sure that the save below is made on main, whichever branch the copy stood on.
  expect(await ann.does(root => switchBranch(root, 'main'))).toMatchObject({ ok: true })
  ann.does(root => setAutoPush(root, true))
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  const saving = save(ann, 'ann.txt')
  await cloud.pushHeld()
  expect(await ann.does(root => switchBranch(root, 'apart'))).toMatchObject({ ok: true })
  expect(await ann.does(unsentBranches)).toEqual([{ name: 'main' }])
  await cloud.goOn()
  await saving
  // The push ended while the copy stood on `apart`, so its success has to be recorded for main,
  // the branch it was sent from.
  expect(await ann.does(unsentBranches)).toEqual([])
  ann.does(root => setAutoPush(root, false))
  expect(await ann.does(root => switchBranch(root, 'main'))).toMatchObject({ ok: true })
})

test('what another program saved a moment before a push ended is still to be sent', async () => {
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  await ann.does(readPosition)
  // Kept from before the save and put back after it with a fresh time. The process then believes
  // in the old position, just as if another program had made the save.
  const asRemembered = positionMemo.get(ann.root)!
  await save(ann, 'ann.txt')
  // This process has not heard of it.
  positionMemo.set(ann.root, { ...asRemembered, at: Date.now() })
  // Going by the remembered position, everything would seem sent. The answer `true` and the mark
  // that stays show that the real position is read when a push ends.
  expect(await ann.does(root => noteSent(root, pushRun({ ok: true, out: '' })))).toBe(true)
  expect(lastPushOf(ann.root).unsentSince).not.toBeNull()
  expect(await ann.does(pushNow)).toMatchObject({ ok: true, pushed: 1 })
})

test('a project that is moved while a save of it is to be sent is sent from its new place, at once', async () => {
  const to = `${ann.root}-moved`
  ann.does(root => setAutoPush(root, true))
  ann.write('ann.txt', 'saved before the move\n')
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  // Left unawaited on purpose: the move starts while the save is being made and its sending is
  // still to come.
  const saving = ann.does(root => commitPaths(root, [], undefined, { sendsLater: true }))
  expect(await ann.does(root => relocateProject(root, to))).toEqual({ ok: true, path: to })
  expect(await saving).toMatchObject({ saved: true })
  await cloud.clear()
  // On a slow computer it was sent by itself already.
  expect(await ann.does(() => pushNow(to))).toMatchObject({ ok: true })
  expect(await ann.does(() => unsentSince(to))).toBeUndefined()
  // Moved back because the next test uses `ann.root` again.
  expect(await ann.does(root => relocateProject(to, root))).toMatchObject({ ok: true })
  ann.does(root => setAutoPush(root, false))
})

test('somebody who may only read is told so, and a vault out of reach keeps the saves here', async () => {
  // Takes effect at the cloud, so it is the role read live, not anything in Bob's copy, that stops
  // his push before it is attempted.
  await cloud.change('share', { project: repoIdAt(ann.root), email: 'bob@example.com', role: 'read' })
  expect(await bob.does(pushNow)).toMatchObject({ outcome: 'refused', code: 'rung_too_low', rung: 'read' })
  await cloud.kill()
  // The pushes before this one found the vault in reach. Without forgetting that, this push could
  // set out for a cloud that is gone and fail in another way than `unreachable`.
  forgetReach()
  expect(await ann.does(pushNow)).toMatchObject({ outcome: 'unreachable', code: 'unreachable' })
})
