/*
 * Checks restoring and erasing by calling the vault's own functions on real copies, with a test
 * cloud that can hold, refuse or drop requests. Ann and Bob share one project through much of the
 * run, and the tests build on what earlier ones left there: save 1 holds `a1`, save 2 holds `a2`,
 * `b` and `c`, and secret.txt must last until its own test erases it. So their order matters.
 * Tests that damage a history or need a fresh one make a project or a local copy of their own. The
 * usual path is that one copy saves and pushes, and another syncs and is read.
 */
import { readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { beforeAll, expect, test, vi } from 'vitest'
import { SIGN_IN_FIRST } from '../src/vault/cloud/vault-requests.ts'
import { settleSuperposition } from '../src/vault/copy/clashes/settle.ts'
import { textAtRevision } from '../src/vault/copy/files/file-at.ts'
import type { SetAsideRun } from '../src/vault/copy/files/set-aside.ts'
import { switchBranch } from '../src/vault/copy/moves/branch-switch.ts'
import { obliterateFile } from '../src/vault/copy/moves/obliterate.ts'
import { syncNow } from '../src/vault/copy/moves/pull.ts'
import { restoreAsSave } from '../src/vault/copy/moves/restore-as-save.ts'
import { restoreFile } from '../src/vault/copy/moves/restore-file.ts'
import { restoreVersion } from '../src/vault/copy/moves/restore-save.ts'
import { tidyProject } from '../src/vault/copy/moves/tidy.ts'
import { saveNow } from '../src/vault/copy/saves/asked-saves.ts'
import { pushNow } from '../src/vault/copy/transfer/push-now.ts'
import { addFolder } from '../src/vault/folders/add-folder.ts'
import { createBranch } from '../src/vault/history/branches.ts'
import { readPosition } from '../src/vault/history/position.ts'
import { saveAt } from '../src/vault/history/save-named.ts'
import { setViewRules } from '../src/vault/history/view-rules-file.ts'
import { changeProject } from '../src/vault/projects/projects-file.ts'
import { publishToVault } from '../src/vault/publishing/publish.ts'
import { fileAtRevision } from '../src/vault/read-verbs.ts'
import { startVault } from '../src/vault/start.ts'
import { startCloud } from './support/cloud.ts'
import { folderWith } from './support/folder-with.ts'
import { RESIDENT_ENGINE, realCopy } from './support/real-copy.ts'
import { type SharedCopy, sharedProject } from './support/shared-project.ts'

const cloud = await startCloud()
let ann: SharedCopy
let bob: SharedCopy

beforeAll(async () => {
  // The settings go into the environment before the vault starts and before the shared project is
  // made, so that both run under them.
  Object.assign(process.env, RESIDENT_ENGINE, { VELLORAN_MIN_FREE_BYTES: '0' })
  startVault()
  const files = { 'a.txt': 'a1', 'secret.txt': 'the secret' }
  ;[ann, bob] = await sharedProject(cloud, 'Plans', files, 'Ann', 'Bob')
})

test('a restored save and a restored file reach the others', async () => {
  const first = (await ann.does(readPosition))!.revision
  ann.write('a.txt', 'a2')
  ann.write('b.txt', 'b')
  ann.write('c.txt', 'c')
  await ann.does(root => saveNow(root, 'second'))
  await ann.does(pushNow)
  // Going back to the first save turns a.txt from `a2` to `a1` and takes away b.txt and c.txt,
  // which came later. That is why all three are listed as changed.
  expect(await ann.does(root => restoreAsSave(root, first))).toEqual({
    ok: true,
    files: ['a.txt', 'b.txt', 'c.txt'],
    saved: true,
    pushed: true,
    number: 1,
  })
  await bob.does(root => syncNow(root))
  expect(['a.txt', 'b.txt'].map(bob.read)).toEqual(['a1', null])
  // One push is refused, so the restored save exists in Ann's copy but not in the cloud. The next
  // restore is pushed without trouble and leaves nothing behind that would hold up Bob's sync.
  await cloud.switches({ pushes: { times: 1, refuse: 'not now' } })
  const notSent = { ok: false, saved: true, error: expect.stringContaining('not pushed yet') }
  expect(await ann.does(root => restoreAsSave(root, 2))).toMatchObject(notSent)
  expect(await ann.does(root => restoreAsSave(root, first))).toMatchObject({ ok: true, pushed: true })
  const second = (await ann.does(root => saveAt(root, 2)))!.signature
  // No push follows here: Bob gets b.txt by his sync alone, so restoring a file has to send it as
  // well.
  expect(await ann.does(root => restoreFile(root, 'b.txt', second))).toEqual({ ok: true })
  await bob.does(root => syncNow(root))
  expect(['a.txt', 'b.txt'].map(bob.read)).toEqual(['a1', 'b'])
})

test('what is erased while a save of it is still being sent stays in no cloud', async () => {
  await ann.does(root => syncNow(root))
  ann.write('plan.txt', 'not for others')
  expect(await ann.does(root => saveNow(root))).toMatchObject({ saved: true })
  // The revision is kept from before the erasing, as it names the save that still held plan.txt.
  // Bob is asked for the text of that very save in the end.
  const { revision } = (await ann.does(readPosition))!
  await cloud.clear()
  // The delay is far longer than the test needs, and `goOn` ends it. In between the push hangs in
  // the cloud, and the second of waiting gives the erasing time to start against it. Erasing
  // before `pushHeld` resolves could get ahead of the push and would not test the overlap.
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  const pushing = ann.does(pushNow)
  await cloud.pushHeld()
  const erasing = ann.does(root => obliterateFile(root, ['plan.txt']))
  await wait(1000)
  await cloud.goOn()
  expect(await pushing).toMatchObject({ ok: true })
  expect(await erasing).toMatchObject({ ok: true, pushed: true })
  expect(await bob.does(root => syncNow(root))).toMatchObject({ ok: true })
  expect(await bob.does(root => textAtRevision(root, 'plan.txt', revision))).toBeNull()
})

test('what is erased while a project is first sent leaves the cloud, too', async () => {
  const folder = await ann.does(() => folderWith('Trip', { 'a.txt': 'a', 'plan.txt': 'not for others' }))
  expect(await addFolder(folder)).toMatchObject({ ok: true })
  expect(await saveNow(folder)).toMatchObject({ ok: true })
  await cloud.clear()
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  // The same overlap as above, but with the push that first brings the project to the cloud. The
  // erasing begins when the project is not yet fully there, and still has to report both a push
  // and one text dying in the cloud.
  const publishing = publishToVault(folder, { publicLink: true })
  await cloud.pushHeld()
  const erasing = obliterateFile(folder, ['plan.txt'])
  await wait(1000)
  await cloud.goOn()
  expect(await publishing).toMatchObject({ ok: true })
  expect(await erasing).toMatchObject({ ok: true, pushed: true, cloud: { dying: 1 } })
})

test('whoever signed out hears so, and not that the cloud went away while it erased', async () => {
  const erasing = ann.does(root => {
    delete process.env.VELLORAN_TOKEN
    return obliterateFile(root, ['a.txt'])
  })
  // Being signed out is thrown as an error, unlike a cloud that goes away, which comes back as a
  // result with `ok: false` and the code `unreachable`.
  await expect(erasing).rejects.toThrow(SIGN_IN_FIRST)
})

test('from a copy whose history is damaged nothing is erased in the cloud, which the copy could not follow', async () => {
  const [gil] = await sharedProject(cloud, 'Damaged', { 'a.txt': 'a' }, 'Gil')
  gil.write('.quarn/store.db', 'no database')
  // The record of requests has to start empty, since earlier tests have already erased in this
  // cloud. Then an empty list at the end proves that the damaged history stopped the erasing
  // before the cloud was asked for it.
  await cloud.clear()
  const error = expect.stringMatching(/^the history of .* could not be read/)
  expect(await gil.does(root => obliterateFile(root, ['a.txt']))).toMatchObject({ ok: false, error })
  expect((await cloud.requests()).filter(({ path }) => path.endsWith('/obliterate'))).toEqual([])
})

// Both ways of restoring get the signature of a save, so `restoreAsSave` can stand in the table as
// it is, while `restoreFile` needs the path put in between.
test.each<[string, (root: string, save: string) => Promise<unknown>]>([
  ['file', (root, save) => restoreFile(root, 'a.txt', save)],
  ['save', restoreAsSave],
])('a restored %s is what everybody sees, also where others have changed the same since', async (what, restore) => {
  const first = (await ann.does(root => saveAt(root, 1)))!.signature
  expect(await ann.does(root => syncNow(root))).toMatchObject({ ok: true })
  expect(await bob.does(root => syncNow(root))).toMatchObject({ ok: true })
  bob.write('a.txt', `by bob, before a ${what}`)
  await bob.does(root => saveNow(root, 'by bob'))
  expect(await bob.does(pushNow)).toMatchObject({ ok: true })
  // Ann has not synced since Bob's push, and her own a.txt reads `a1` already. The restore changes
  // something only if it is measured against what Bob sent, and it must win over his text without
  // leaving a clash.
  expect(await ann.does(root => restore(root, first))).toMatchObject({ ok: true })
  await bob.does(root => syncNow(root))
  expect([ann.read('a.txt'), bob.read('a.txt')]).toEqual(['a1', 'a1'])
})

test('what a person writes while an earlier save comes down is kept', async () => {
  const second = (await bob.does(root => saveAt(root, 2)))!.signature
  /** Writes a file as soon as the vault is asked for content; answers what was set aside. */
  const whileWriting = async (path: string, work: (root: string) => Promise<object>) => {
    // Clearing first matters for the second call: requests left from the first would make `asked`
    // true at once, and the file would be written before the restore had come to fetch anything.
    await cloud.clear()
    await cloud.rule({ service: 'vault', path: '/pieces', delayMs: 60_000 })
    const going = bob.does(work)
    const asked = async () => (await cloud.requests()).some(request => request.path.includes('/pieces'))
    // This needs a save whose text is not yet in Bob's copy. If the text were there, no pieces
    // would be asked for and the wait would time out.
    await vi.waitFor(async () => expect(await asked()).toBe(true), { timeout: 120_000 })
    bob.write(path, 'mine')
    await cloud.goOn()
    const { setAside } = (await going) as { setAside?: SetAsideRun }
    // Undefined when nothing was set aside, so a text that was simply overwritten fails the
    // comparison with `mine`.
    return setAside && readFileSync(join(setAside.folder, path), 'utf8')
  }
  expect(await whileWriting('a.txt', root => restoreFile(root, 'a.txt', second))).toBe('mine')
  expect(await whileWriting('c.txt', root => restoreVersion(root, second))).toBe('mine')
  expect(['a.txt', 'c.txt'].map(bob.read)).toEqual(['a2', 'c'])
  // The rule that holds back pieces has no `times`, so it is cleared here before later tests fetch
  // content.
  await cloud.clear()
})

test('an erased file leaves every save, here, on the vault and with the others', async () => {
  ann.write('twin.txt', 'twice')
  ann.write('same.txt', 'twice')
  const { signature = '' } = await ann.does(root => saveNow(root, 'twins'))
  await ann.does(pushNow)
  await bob.does(root => syncNow(root))
  expect(await bob.does(root => obliterateFile(root, ['secret.txt']))).toMatchObject({ code: 'needs_manage' })
  // With the push refused, same.txt is erased in Ann's copy but the others have not heard of it.
  // The result carries both facts, `saved: true` and `push_failed`, along with the file that keeps
  // the text alive.
  await cloud.switches({ pushes: { times: 1, refuse: 'not now' } })
  const warning = 'another file has the same text, so earlier saves keep it (file twin.txt): obliterate that file too'
  const notSent = { ok: false, code: 'push_failed', saved: true, stayedFiles: ['twin.txt'], warning }
  expect(await ann.does(root => obliterateFile(root, ['same.txt']))).toMatchObject(notSent)
  const erased = { ok: true, paths: ['secret.txt'], saved: true, pushed: true }
  // Two spellings of one path come back as the single path `secret.txt`: they are brought to one
  // form and the duplicate is dropped.
  expect(await ann.does(root => obliterateFile(root, ['./secret.txt', '/secret.txt']))).toMatchObject(erased)
  expect(await ann.does(root => textAtRevision(root, 'secret.txt', '1'))).toBe(null)
  expect(await bob.does(root => syncNow(root))).toMatchObject({ ok: true })
  expect([ann.read('secret.txt'), bob.read('secret.txt')]).toEqual([null, null])
  // The one erased before does not keep the text for itself.
  expect(await ann.does(root => textAtRevision(root, 'same.txt', signature))).toBe('twice')
  // No warning this time, although same.txt had the same text: it is erased already and no longer
  // counts as a holder. With the last holder gone, the text also leaves the earlier save of
  // same.txt.
  expect(await ann.does(root => obliterateFile(root, ['twin.txt']))).not.toHaveProperty('warning')
  expect(await ann.does(root => textAtRevision(root, 'same.txt', signature))).toBe(null)
})

test.each([
  ['before it answers', { path: '/obliterate', method: 'POST' }],
  ['while it erases', { path: '/tidy/' }],
])('a cloud that goes away %s is told, and the next try finishes it', async (when, asked) => {
  ann.write('note.txt', when)
  await ann.does(root => saveNow(root, 'a note'))
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  await cloud.clear()
  await cloud.rule({ service: 'vault', ...asked, drop: true })
  const erased = ann.does(root => obliterateFile(root, ['note.txt']))
  // The clock may jump only after the request was seen. If it jumped before the erasing began, its
  // start would be moved along with its end and no time would seem to pass.
  await expect.poll(async () => (await cloud.requests()).some(({ path }) => path.includes(asked.path))).toBe(true)
  // The real function is kept aside because the mock calls it; calling `Date.now` from within the
  // mock would never end. The 61 seconds make the erasing give up now instead of after a real
  // wait.
  const now = Date.now
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 61_000)
  const error = expect.stringMatching(/^the cloud went away .* run this again/)
  expect(await erased).toEqual({ ok: false, code: 'unreachable', error })
  vi.restoreAllMocks()
  await cloud.clear()
  // After the failure the file is still in Ann's folder with its text, so running the same call
  // again has something to work on and can go through to the end.
  expect(ann.read('note.txt')).toBe(when)
  expect(await ann.does(root => obliterateFile(root, ['note.txt']))).toMatchObject({ ok: true, pushed: true })
})

test('a branch that began on unsent saves with the erased file is sent with them, and others can go there', async () => {
  const go = (copy: SharedCopy, branch: string) => copy.does(root => switchBranch(root, branch))
  await ann.does(root => createBranch(root, 'draft'))
  await go(ann, 'draft')
  ann.write('password.txt', 'never sent')
  await ann.does(root => saveNow(root, 'a password'))
  // The branch later starts on the unsent save with the password, so draft and later share it.
  // Erasing on later must therefore clean that save for draft as well, or Bob would find the
  // password on going there.
  await ann.does(root => createBranch(root, 'later'))
  await go(ann, 'later')
  expect(await ann.does(root => obliterateFile(root, ['password.txt']))).toMatchObject({ ok: true, pushed: true })
  await bob.does(root => syncNow(root))
  expect(await go(bob, 'draft')).toMatchObject({ ok: true })
  expect([bob.read('a.txt'), bob.read('password.txt')]).toEqual([ann.read('a.txt'), null])
  // Both go back to main because the tests below work on it with the same two copies.
  for (const copy of [ann, bob]) expect(await go(copy, 'main')).toMatchObject({ ok: true })
})

test('text that somebody had not saved when its file was erased comes back to nobody unasked', async () => {
  const [eva, fay] = await sharedProject(cloud, 'Edited', { 'a.txt': 'secret\n', b: '1' }, 'Eva', 'Fay')
  fay.write('a.txt', 'secret\nand more\n')
  expect(await eva.does(root => obliterateFile(root, ['a.txt']))).toMatchObject({ ok: true })
  const { signature = '' } = await fay.does(root => saveNow(root, 'more'))
  // Fay's save was made without knowing of the erasing, and its text grew out of the erased one,
  // so the push is refused. A sync alone does not lift that: she has to settle for `theirs`, which
  // lets the file go, before her saves are sent.
  expect(await fay.does(pushNow)).toMatchObject({ ok: false, code: 'obliterated', paths: ['a.txt'] })
  await fay.does(root => syncNow(root))
  const error = expect.stringContaining('delete it and save')
  expect(await fay.does(pushNow)).toMatchObject({ ok: false, code: 'obliterated', error })
  expect(await fay.does(root => settleSuperposition(root, ['a.txt'], 'theirs'))).toMatchObject({
    ok: true,
    pushed: true,
  })
  expect(await eva.does(root => syncNow(root))).toMatchObject({ ok: true })
  // Checks the folder and the history apart: Fay's save with the old text may reach Eva, but its
  // a.txt must not be readable there.
  expect([eva.read('a.txt'), await eva.does(root => textAtRevision(root, 'a.txt', signature))]).toEqual([null, null])
  // A new file of that name is another one.
  fay.write('a.txt', 'harmless\n')
  await fay.does(root => saveNow(root, 'anew'))
  expect(await fay.does(pushNow)).toMatchObject({ ok: true, changed: true })
})

test('a file lives on under a new name after an older text of it was erased', async () => {
  const [gil] = await sharedProject(cloud, 'Renamed', { 'old.txt': 'a secret\n', b: '1' }, 'Gil')
  const save = () => gil.does(root => saveNow(root))
  // Saves after each rename, so that every new name is a step of its own in the history and not
  // folded into the next change of the text.
  const rename = async (from: string, to: string) => {
    renameSync(join(gil.root, from), join(gil.root, to))
    await save()
  }
  gil.write('old.txt', 'a plan\n')
  await save()
  await rename('old.txt', 'new.txt')
  // Only the old name is erased, while new.txt lives on with the text `a plan`. Were the file
  // under its new name taken for the erased one, the last push would be refused as obliterated.
  expect(await gil.does(root => obliterateFile(root, ['old.txt']))).toMatchObject({ ok: true, pushed: true })
  await rename('new.txt', 'newer.txt')
  gil.write('newer.txt', 'a better plan\n')
  await save()
  expect(await gil.does(pushNow)).toMatchObject({ ok: true, changed: true })
})

test('whoever changed a file that was erased on another branch goes on with their own text', async () => {
  ann.write('plan.txt', 'one')
  await ann.does(root => saveNow(root, 'a plan'))
  await ann.does(pushNow)
  await bob.does(root => syncNow(root))
  ann.write('plan.txt', 'two')
  await ann.does(root => saveNow(root, 'another plan'))
  await ann.does(pushNow)
  // Bob's text grows from `one` and is saved but not pushed, while Ann has already sent `two`. So
  // his sync finds both a clash and a file whose text was erased on the branch aside.
  bob.write('plan.txt', 'his own')
  await bob.does(root => saveNow(root, 'his plan'))
  await ann.does(root => createBranch(root, 'aside'))
  await ann.does(root => switchBranch(root, 'aside'))
  const warning = 'main still lists it, without a text: delete it there, too'
  expect(await ann.does(root => obliterateFile(root, ['plan.txt']))).toMatchObject({ ok: true, warning })
  expect(await bob.does(root => syncNow(root))).toMatchObject({ ok: true })
  // Settling for `mine` also pushes, which is how `his own` reaches main and gives the file a text
  // again. Ann gets it when she syncs there.
  expect(await bob.does(root => settleSuperposition(root, [], 'mine'))).toMatchObject({ ok: true, pushed: true })
  expect(await ann.does(root => switchBranch(root, 'main'))).toMatchObject({ ok: true })
  expect(await ann.does(root => syncNow(root))).toMatchObject({ ok: true })
  expect([ann, bob].map(copy => copy.read('plan.txt'))).toEqual(['his own', 'his own'])
})

test('whoever erased a file and made it anew goes back to before, saves there and is with the others again', async () => {
  const [cy, dee] = await sharedProject(cloud, 'Anew', { 'a.txt': 'erased', b: '1' }, 'Cy', 'Dee')
  const first = (await cy.does(readPosition))!.revision
  expect(await cy.does(root => obliterateFile(root, ['a.txt']))).toMatchObject({ ok: true })
  cy.write('a.txt', 'anew')
  expect(await cy.does(root => saveNow(root, 'anew'))).toMatchObject({ saved: true })
  expect(await cy.does(pushNow)).toMatchObject({ ok: true })
  // The first save no longer has the text of a.txt, yet it can still be gone back to. The save
  // made there parts from the one already pushed with `anew`, and the push has to bring the two
  // together.
  expect(await cy.does(root => restoreVersion(root, first))).toMatchObject({ ok: true })
  cy.write('a.txt', 'on the older save')
  cy.write('b', '2')
  expect(await cy.does(root => saveNow(root, 'there'))).toMatchObject({ ok: true, saved: true })
  expect(await cy.does(pushNow)).toMatchObject({ ok: true })
  await dee.does(root => syncNow(root))
  expect(dee.read('b')).toBe('2')
})

test('a text that two files have stays in earlier saves until both are erased', async () => {
  const copy = realCopy(ann, 'twins')
  copy.save('first', { 'a.txt': 'secret', 'b.txt': 'secret', 'c.txt': 'secret' })
  const erase = (...paths: string[]) => ann.does(() => obliterateFile(copy.root, paths))
  const texts = () => Promise.all(['a.txt', 'b.txt', 'c.txt'].map(path => textAtRevision(copy.root, path, '1')))
  // One text in three files: erasing a.txt takes its name away, but b.txt and c.txt still hold the
  // text. So save 1 goes on showing `secret` even for a.txt itself.
  expect(await erase('a.txt')).toMatchObject({
    ok: true,
    stayedPieces: 1,
    warning: expect.stringMatching(/^another file has/),
  })
  expect(await texts()).toEqual(['secret', 'secret', 'secret'])
  // The last two holders go in one call, so neither keeps the text for the other. The exact
  // comparison also proves that there is no warning, and `pushed` is false as this copy is on no
  // cloud.
  expect(await erase('b.txt', 'c.txt')).toEqual({
    ok: true,
    paths: ['b.txt', 'c.txt'],
    local: 2,
    saved: true,
    pushed: false,
  })
  expect(await texts()).toEqual([null, null, null])
  // An earlier save comes back without them.
  const erased = ['a.txt', 'b.txt', 'c.txt']
  // Save 1 held nothing but the erased files and the folder is empty, so there is nothing to
  // change and no save is made. Once d.txt exists, the same call has to take it away and does
  // save.
  expect(await ann.does(() => restoreAsSave(copy.root, 1))).toEqual({ ok: true, files: [], erased, saved: false })
  copy.save('later', { 'd.txt': 'd' })
  const restored = { ok: true, files: ['d.txt'], erased, saved: true }
  expect(await ann.does(() => restoreAsSave(copy.root, 1))).toMatchObject(restored)
})

test('a text that another file has is told to stay also when its file changed or went since', async () => {
  const copy = realCopy(ann, 'old twins')
  copy.save('first', { 'a.txt': 'secret', 'b.txt': 'secret', 'c.txt': 'secret' })
  copy.save('later', { 'a.txt': 'harmless', 'b.txt': null })
  await ann.does(async () => {
    // The order counts. Erasing a.txt and b.txt each leaves c.txt with the text in the first save,
    // although a.txt was changed and b.txt deleted since. When c.txt goes last, no holder is left
    // and nothing is told to stay.
    for (const path of ['a.txt', 'b.txt'])
      expect(await obliterateFile(copy.root, [path])).toMatchObject({ ok: true, stayedPieces: 1 })
    expect(await obliterateFile(copy.root, ['c.txt'])).not.toHaveProperty('stayedPieces')
  })
})

test.each(['.quarnignore', '.velloran.json', '.velloran/superposed'])(
  '%s is not erased: every copy writes it again, and none could be sent any more',
  async path => {
    const kept = { ok: false, error: expect.stringContaining(`keeps ${path} itself`) }
    expect(await ann.does(root => obliterateFile(root, [path]))).toEqual(kept)
  },
)

test('a file deleted earlier is erased from a copy of this machine alone too', async () => {
  const copy = realCopy(ann, 'alone')
  const first = copy.save('first', { 'a.txt': 'a', 'secret.txt': 'very secret', 'docs/b.txt': 'b' })
  // Taken from the folder without a save, so the erasing has to find the file in the history and
  // not on the disk. It then reports `earlier: true`.
  copy.write({ 'secret.txt': null })
  await ann.does(async () => {
    const shown = () => fileAtRevision(copy.root, join(copy.root, 'secret.txt'), first)
    // Read once before the erasing, so the failure of the same call afterwards can only come from
    // the erasing and not from a wrong path or revision.
    expect(await shown()).toMatchObject({ ok: true })
    expect(await obliterateFile(copy.root, ['secret.txt'])).toEqual({
      ok: true,
      paths: ['secret.txt'],
      local: 1,
      saved: true,
      earlier: true,
      pushed: false,
    })
    expect(await shown()).toMatchObject({ ok: false })
    expect(await textAtRevision(copy.root, 'secret.txt', '1')).toBe(null)
    expect(await textAtRevision(copy.root, 'a.txt', '1')).toBe('a')
    // A path that leads out of the folder, the parent itself and a folder instead of a file are
    // each refused.
    for (const path of ['a/../../x', '..', 'docs/'])
      expect(await obliterateFile(copy.root, [path])).toMatchObject({ ok: false })
    // Nothing saves a deletion there: others would keep the file.
    setViewRules(copy.root, ['/docs/'])
    expect(await obliterateFile(copy.root, ['docs/b.txt'])).toMatchObject({ ok: false, code: 'out_of_view' })
    expect(await textAtRevision(copy.root, 'docs/b.txt', '1')).toBe('b')
    setViewRules(copy.root, [])
    // A cloud copy that was deleted a moment ago would bring the file back with it.
    changeProject(copy.root, record => void (record.cloudDeletedUntil = Date.now() + 86_400_000))
    const warning = expect.stringContaining('`quarn restore`')
    expect(await obliterateFile(copy.root, ['docs/b.txt'])).toMatchObject({ ok: true, warning })
    expect(await tidyProject(copy.root)).toMatchObject({ ok: false, error: expect.stringMatching(/^only a published/) })
  })
})

test('the vault is tidied, or only tells what it would remove', async () => {
  // Without `wait` the answer comes as soon as the tidying is queued. The dry run waits for its
  // end and so can bring a report, which here finds nothing to remove.
  expect(await ann.does(root => tidyProject(root))).toMatchObject({ ok: true, dry: false, status: 'queued' })
  const dry = { ok: true, dry: true, status: 'complete', report: { found: [] } }
  expect(await ann.does(root => tidyProject(root, { dry: true, wait: true }))).toMatchObject(dry)
  await cloud.rule({
    method: 'POST',
    path: '/tidy',
    times: 1,
    status: 200,
    json: { run: 'r', off: true, message: 'off' },
  })
  // Tidying for real was asked for, but the cloud answers that it is off. The result must then say
  // `dry: true`, so that nobody believes something was removed.
  expect(await ann.does(root => tidyProject(root))).toMatchObject({ dry: true, off: true, message: 'off' })
})
