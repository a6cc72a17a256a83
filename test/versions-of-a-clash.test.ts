/*
 * Plays out clashes between copies of one project on a shared cloud, calling the vault's functions
 * directly. A clash arises when two copies change one file and the second push meets the first:
 * the first text becomes everybody's, the `kept` one, while the second copy goes on seeing its
 * own. The tests then swap, restore or settle in one copy and carry the result to the others with
 * `save` and `get`, which also check that each step worked.
 */
import { renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import { swapSuperposition } from '../src/vault/copy/clashes/beside/swap.ts'
import { readSwaps } from '../src/vault/copy/clashes/beside/swaps-record.ts'
import { mergesCleanly } from '../src/vault/copy/clashes/merges-cleanly.ts'
import { superpositionsOf } from '../src/vault/copy/clashes/open-clashes.ts'
import { resolveConflict } from '../src/vault/copy/clashes/resolve-conflict.ts'
import { settleSuperposition } from '../src/vault/copy/clashes/settle.ts'
import type { SettleChoice } from '../src/vault/copy/clashes/settle-choice.ts'
import { resolveThree } from '../src/vault/copy/clashes/three-way-view.ts'
import { switchBranch } from '../src/vault/copy/moves/branch-switch.ts'
import { syncNow } from '../src/vault/copy/moves/pull.ts'
import { restoreFile } from '../src/vault/copy/moves/restore-file.ts'
import { restoreLastSaved } from '../src/vault/copy/moves/restore-last-saved.ts'
import { restoreVersion } from '../src/vault/copy/moves/restore-save.ts'
import { saveNow } from '../src/vault/copy/saves/asked-saves.ts'
import { pushNow } from '../src/vault/copy/transfer/push-now.ts'
import { createBranch } from '../src/vault/history/branches.ts'
import { readPositionNow } from '../src/vault/history/position.ts'
import { startVault } from '../src/vault/start.ts'
import { startCloud } from './support/cloud.ts'
import { RESIDENT_ENGINE } from './support/real-copy.ts'
import { type SharedCopy, sharedProject } from './support/shared-project.ts'

/**
 * Awaited at the top, so the cloud is up before a test runs. The tests share it, which is why each
 * gives its project a name of its own.
 */
const cloud = await startCloud()
beforeAll(() => {
  // These settings have to be in the environment before the vault starts, or it would start
  // without them.
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
})

const done = { ok: true }

/**
 * Fails if the copy has nothing to save, as it demands `saved: true`. A push that meets somebody
 * else's save has to end with `ok` too, so a clash counts as done here.
 */
async function save(copy: SharedCopy): Promise<void> {
  expect(await copy.does(root => saveNow(root))).toMatchObject({ ok: true, saved: true })
  expect(await copy.does(pushNow)).toMatchObject(done)
}

async function get(...copies: SharedCopy[]): Promise<void> {
  for (const copy of copies) expect(await copy.does(root => syncNow(root))).toMatchObject(done)
}

/** A project whose a.txt Ann and Bob have each written, so that it is in two versions. */
async function inTwoVersions(name: string): Promise<[SharedCopy, SharedCopy]> {
  const [ann, bob] = await sharedProject(cloud, name, { 'a.txt': 'first' }, 'Ann', 'Bob')
  ann.write('a.txt', 'ann')
  bob.write('a.txt', 'bob')
  // The order decides whose text is whose: Ann pushes first, so `ann` becomes everybody's, and
  // Bob's push runs into it. Ann's copy has not synced since, so a test that needs her to know of
  // the clash calls `get(ann)` first.
  await save(ann)
  await save(bob)
  return [ann, bob]
}

/**
 * Gives a choice the shape of an `act` in the table below. The third argument, the first save, is
 * left out because settling has no use for it.
 */
const settle = (choice: SettleChoice) => (root: string, path: string) => settleSuperposition(root, [path], choice)

/** What Bob does with a file of which Ann's version is everybody's, and what he and the others see since. */
const DEEDS: [
  does: string,
  act: (root: string, path: string, first: string) => unknown,
  sees: string,
  others: string,
][] = [
  ['nothing', () => done, 'looked at', 'ann'],
  ['restores the first save', (root, path, first) => restoreFile(root, path, first), 'first', 'first'],
  ['restores what never was', (root, path) => restoreFile(root, path, 'f'.repeat(64)), 'looked at', 'ann'],
  ['takes his changes back', (root, path) => restoreLastSaved(root, [path]), 'ann', 'ann'],
  ['keeps his', settle('mine'), 'bob', 'bob'],
  ['keeps theirs', settle('theirs'), 'ann', 'ann'],
  ['keeps everybody’s', settle('kept'), 'ann', 'ann'],
  ['keeps the other', settle('other'), 'bob', 'bob'],
  ['keeps both', settle('both'), 'ann', 'ann'],
  ['keeps what he sees', settle('file'), 'looked at', 'looked at'],
]

test('whichever version of a clash somebody looks at, everybody ends with the text that they chose', async () => {
  // Two cases for each deed, one for each version that Bob may have in view: ten deeds make twenty
  // files, from `0-bob.txt` to `9-ann.txt`. They share one project, so a single save or sync
  // carries them all.
  const cases = DEEDS.flatMap(([does, act, sees, others], at) =>
    ['bob', 'ann'].map(looksAt => {
      // Puts in the text of this case for `looked at`. With Ann's version in view, `keeps what he
      // sees` gives `ann` for Bob and for the others; with his own in view, `nothing` gives `bob`
      // here and `ann` there.
      const [here, there] = [sees, others].map(text => (text === 'looked at' ? looksAt : text))
      return { does, act, looksAt, here, there, path: `${at}-${looksAt}.txt` }
    }),
  )
  const files = Object.fromEntries(cases.map(({ path }) => [path, 'first']))
  const [ann, bob, cy] = await sharedProject(cloud, 'Deeds', files, 'Ann', 'Bob', 'Cy')
  // Read before anybody writes, so this is the save in which all the files still say `first`.
  const first = (await bob.does(readPositionNow))!.revision
  for (const { path } of cases) {
    ann.write(path, 'ann')
    bob.write(path, 'bob')
  }
  await save(ann)
  await save(bob)
  // After his push Bob sees his own text everywhere, so only the cases that look at Ann's need a
  // swap.
  for (const { path, looksAt } of cases)
    if (looksAt === 'ann')
      expect(await bob.does(root => swapSuperposition(root, path, { to: 'kept' }))).toMatchObject(done)

  // He goes on seeing what he chose, whatever moves his copy.
  const seen = () => cases.map(({ path }) => bob.read(path))
  const chosen = cases.map(({ looksAt }) => looksAt)
  expect(seen()).toEqual(chosen)
  // A save by a third person gives Bob's sync something to bring in while the clashes are open.
  cy.write('cy.txt', 'cy')
  await save(cy)
  await get(bob)
  expect(seen()).toEqual(chosen)
  expect(await bob.does(root => createBranch(root, 'apart'))).toMatchObject(done)
  for (const branch of ['apart', 'main']) expect(await bob.does(root => switchBranch(root, branch))).toMatchObject(done)
  expect(seen()).toEqual(chosen)

  // The results go unchecked, since a deed may be refused, as with a save that does not exist.
  // What counts is the texts afterwards, and for that deed they are the same as for `nothing`.
  for (const { path, act } of cases) await bob.does(root => act(root, path, first))
  // `save` fails where nothing has changed, so a new file makes sure that something has, whatever
  // the deeds left behind.
  bob.write('more.txt', 'more')
  await save(bob)
  await get(ann, cy, bob)
  // Lines such as `keeps his, looking at ann: bob` make a failed comparison name the deed and the
  // version in view.
  const told = (text: 'here' | 'there') => cases.map(one => `${one.does}, looking at ${one.looksAt}: ${one[text]}`)
  const found = (copy: SharedCopy) =>
    cases.map(({ does, looksAt, path }) => `${does}, looking at ${looksAt}: ${copy.read(path)}`)
  expect(found(bob)).toEqual(told('here'))
  expect(found(cy)).toEqual(told('there'))
  // What she wrote is everybody's wherever hers was kept.
  expect(found(ann)).toEqual(told('there'))
})

test('a clash that one looks at from an earlier save is still settled by one’s own text', async () => {
  const [ann, bob] = await inTwoVersions('Earlier')
  // The save in which Bob's push ended, with the clash open. Saving `b.txt` next turns it into an
  // earlier one.
  const clashing = (await bob.does(readPositionNow))!.revision
  bob.write('b.txt', 'b')
  await save(bob)
  await bob.does(root => swapSuperposition(root, 'a.txt', { to: 'kept' }))
  expect(await bob.does(root => restoreVersion(root, clashing))).toEqual(done)
  await get(bob)
  expect(bob.read('a.txt')).toBe('ann')
  // `mine` goes by who wrote a version and not by which is in view: Bob reads `ann` at this
  // moment, yet both copies end with `bob`. The empty list settles the open clash without naming
  // its file.
  expect(await bob.does(root => settleSuperposition(root, [], 'mine'))).toMatchObject(done)
  await get(ann)
  expect([ann, bob].map(copy => copy.read('a.txt'))).toEqual(['bob', 'bob'])
})

test.each(['a save', 'getting up to date'])(
  'what somebody types on an earlier save into their version of a clash that was settled since lies beside the file after %s',
  async first => {
    // The length tells the two projects apart: `a save` gives `Typed6` and `getting up to date`
    // gives `Typed18`.
    const [ann, bob] = await inTwoVersions(`Typed${first.length}`)
    const clashing = (await bob.does(readPositionNow))!.revision
    await get(ann)
    expect(await ann.does(root => settleSuperposition(root, [], 'kept'))).toMatchObject(done)
    await get(bob)
    // Takes Bob back to the save where the clash is still open, though Ann has settled it in a
    // later one. His own text is in view again, and he types into it.
    expect(await bob.does(root => syncNow(root, { revision: clashing }))).toMatchObject(done)
    expect(bob.read('a.txt')).toBe('bob')
    bob.write('a.txt', 'bob goes on')
    if (first !== 'a save') await get(bob)
    await save(bob)
    await get(ann)
    // Ann's settled text keeps the name, and what Bob typed goes to a file named after him, so
    // neither is lost.
    for (const copy of [ann, bob]) expect(['a.txt', 'a~bob.txt'].map(copy.read)).toEqual(['ann', 'bob goes on'])
  },
)

test('a folder that others put in a clashing file’s place stays, and the file finds one beside it', async () => {
  const copies = await sharedProject(cloud, 'Folder', { 'a.txt': 'first' }, 'Ann', 'Bob')
  const [ann, bob] = copies
  const first = (await bob.does(readPositionNow))!.revision
  ann.write('a.txt', 'second')
  await save(ann)
  await get(bob)
  expect(await bob.does(root => restoreVersion(root, first))).toEqual(done)
  bob.write('a.txt', 'bob')
  // The file has to go before the folder is made, as both cannot have one name.
  rmSync(join(ann.root, 'a.txt'))
  ann.write('a.txt/in it', 'second')
  await save(ann)
  // What Bob typed is not saved yet, so this sync has to refuse. Once `save` has taken it, the
  // push goes through and leaves an open clash.
  expect(await bob.does(root => syncNow(root))).toMatchObject({ ok: false })
  await save(bob)

  const clash = bob.does(superpositionsOf).open[0]!
  // `toMatchObject` wants arrays of equal length, so this also checks that Bob's is the one
  // version listed: the folder does not count as another.
  expect(clash).toMatchObject({ path: 'a.txt', versions: [{ by: 'bob' }] })
  expect(await bob.does(root => mergesCleanly(root, clash))).toBe(false)
  // Swapping, the three-way view and settling by `mine` are all refused in the same words, the
  // last even with `confirm`, while the folder holds the path. The message names `both`, which is
  // the choice that then succeeds.
  const stays = { ok: false, error: expect.stringMatching(/^a\.txt is a folder now: `quarn resolve both a\.txt`/) }
  expect(await bob.does(root => swapSuperposition(root, 'a.txt'))).toEqual(stays)
  expect(await bob.does(root => resolveThree(root, 'a.txt'))).toEqual(stays)
  expect(await bob.does(root => settleSuperposition(root, [], 'mine', { confirm: true }))).toEqual(stays)
  expect(await bob.does(root => settleSuperposition(root, [], 'both'))).toMatchObject(done)
  await get(ann)
  for (const copy of copies) expect([copy.read('a.txt/in it'), copy.read('a~bob.txt')]).toEqual(['second', 'bob'])
})

test('a folder put in the place of the version shown is saved, and meets the file that somebody else kept there', async () => {
  const [ann, bob] = await inTwoVersions('Place')
  await get(ann)
  rmSync(join(bob.root, 'a.txt'))
  bob.write('a.txt/in it', 'in it')
  await save(bob)
  // Ann has not synced since Bob saved his folder, so each settles with something else at `a.txt`:
  // a folder in his copy, a file in hers. The two meet at her next sync.
  for (const copy of [bob, ann])
    expect(await copy.does(root => settleSuperposition(root, [], 'kept'))).toMatchObject(done)
  const named = /a\.txt is a file on one side and a folder on the other, a conflict: rename one and save first/
  expect(await ann.does(root => syncNow(root))).toMatchObject({ ok: false, error: expect.stringMatching(named) })
  // Renaming her file frees the path, so the push inside `save` can bring in the folder, and both
  // go on under different names.
  renameSync(join(ann.root, 'a.txt'), join(ann.root, 'b.txt'))
  await save(ann)
  await get(bob)
  for (const copy of [ann, bob]) expect([copy.read('a.txt/in it'), copy.read('b.txt')]).toEqual(['in it', 'ann'])
})

test.each(['this copy', 'the vault'])(
  'who changed a file at two computers sees at each what they wrote there, merged by %s',
  async merger => {
    // Both copies belong to Bob, so the author's name cannot tell the versions apart.
    const copies = await sharedProject(cloud, `Two ${merger}`, { 'a.txt': 'first' }, 'Bob', 'Bob')
    const [desk, train] = copies
    desk.write('a.txt', 'at the desk')
    await save(desk)
    train.write('a.txt', 'on the train')
    // Set before the push that it is meant for, and for one time, so the merge is not done by the
    // copy that pushes.
    if (merger === 'the vault') await cloud.switches({ pushes: { times: 1, whenBehind: 'later' } })
    await save(train)
    // The merge may come some time after the push, so this syncs again until the clash shows. A
    // failed check inside `get` throws too, and so is tried again in the same way.
    await vi.waitFor(async () => {
      await get(train)
      expect(train.does(superpositionsOf).open).toMatchObject([{ path: 'a.txt' }])
    }, 60_000)
    expect(train.read('a.txt')).toBe('on the train')
    // Both versions are by Bob, so `mine` fits either of them and has to be refused.
    const unclear = { ok: false, error: 'every version of a.txt is yours: say kept or other' }
    expect(await train.does(root => settleSuperposition(root, [], 'mine'))).toEqual(unclear)
    await get(desk)
    expect(desk.read('a.txt')).toBe('at the desk')
    // `other` is the version that is not everybody's, whichever is in view. The desk pushed first,
    // so its text is the kept one and `other` means the train's.
    expect(await desk.does(root => settleSuperposition(root, [], 'other'))).toMatchObject(done)
    await get(train)
    expect([desk, train].map(copy => copy.read('a.txt'))).toEqual(['on the train', 'on the train'])
  },
)

test.each([
  ['kept in two versions, too', undefined],
  ['settled by his own text', 'mine'],
  ['settled by hers', 'theirs'],
] as const)('a version that two people change where it is shown is %s, without marked lines', async (_, choice) => {
  const [ann, bob] = await sharedProject(cloud, `Twice ${choice}`, { 'a.txt': 'first\n' }, 'Ann', 'Bob')
  ann.write('a.txt', 'ann\n')
  bob.write('a.txt', 'bob\n')
  await save(ann)
  await save(bob)
  await get(ann)
  // Ann brings Bob's version into view and types into that, so the two of them now change the same
  // version and not one each.
  expect(await ann.does(root => swapSuperposition(root, 'a.txt', { to: 'bob' }))).toMatchObject(done)
  ann.write('a.txt', 'bob, says ann\n')
  await save(ann)
  bob.write('a.txt', 'bob, says bob\n')
  // No save would take another version beside this one.
  if (choice) bob.write('.quarnignore', `${bob.read('.quarnignore')}*-2.txt\n`)
  expect(await bob.does(root => saveNow(root))).toMatchObject({ saved: true })
  // Without a choice the push can keep a further version and ends well. With one, the line added
  // to `.quarnignore` rules that out, so the push has to fail and `resolveConflict` decides.
  expect(await bob.does(pushNow)).toMatchObject({ ok: !choice })
  if (choice) expect(await bob.does(root => resolveConflict(root, choice))).toMatchObject(done)
  // Compares the whole text, so lines marking a conflict would fail as well. With no choice Bob
  // still sees his own, as with `mine`.
  expect(bob.read('a.txt')).toBe(choice === 'theirs' ? 'bob, says ann\n' : 'bob, says bob\n')
  bob.write('more.txt', 'more')
  await save(bob)
  // The stored version named after Bob has to follow what his `a.txt` says, also where he took
  // Ann's words.
  expect(bob.read('.velloran/versions/a~bob.txt')).toBe(bob.read('a.txt'))
  // Neither record of swaps may still hold a `kept` entry, not even Ann's, who had swapped.
  expect([ann, bob].map(({ root }) => readSwaps(root).kept)).toEqual([undefined, undefined])
})
