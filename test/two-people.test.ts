/*
 * Plays two or three people who share a project, each with a copy of their own, by calling the
 * vault's functions in this process rather than the command line. The usual path is that
 * `sharedProject` hands out equal copies, people write different things, `save` commits and sends
 * them, and `sync` brings the result to the others. The order of the saves matters: when two edits
 * clash, the one sent first stays at the path and the later one is put aside as the other version.
 * Many tests then check that files kept out by `.quarnignore` stay at home, whatever happens to
 * the list itself.
 */
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import { myIdentityIds } from '../src/install/author.ts'
import { swapSuperposition } from '../src/vault/copy/clashes/beside/swap.ts'
import { superposedClashes } from '../src/vault/copy/clashes/clash-history.ts'
import { superpositionsLabelled, superpositionsOf } from '../src/vault/copy/clashes/open-clashes.ts'
import { settleSuperposition } from '../src/vault/copy/clashes/settle.ts'
import type { SettleChoice } from '../src/vault/copy/clashes/settle-choice.ts'
import { resolveThree } from '../src/vault/copy/clashes/three-way-view.ts'
import { mergeBranch } from '../src/vault/copy/moves/branch-merge.ts'
import { switchBranch } from '../src/vault/copy/moves/branch-switch.ts'
import { ignorePath } from '../src/vault/copy/moves/ignore-path.ts'
import { syncNow } from '../src/vault/copy/moves/pull.ts'
import { restoreAsSave } from '../src/vault/copy/moves/restore-as-save.ts'
import { saveNow } from '../src/vault/copy/saves/asked-saves.ts'
import { commitPaths } from '../src/vault/copy/saves/commit-paths.ts'
import { pushNow } from '../src/vault/copy/transfer/push-now.ts'
import { syncOnce } from '../src/vault/copy/transfer/sync-once.ts'
import { sparseSet } from '../src/vault/copy/view/sparse-set.ts'
import { forgetHistory } from '../src/vault/engine/copy-memos.ts'
import { kelm } from '../src/vault/engine/kelm.ts'
import { createBranch } from '../src/vault/history/branches.ts'
import { takeObeyedWords } from '../src/vault/history/files-programs-obey.ts'
import { readPositionNow } from '../src/vault/history/position.ts'
import { saveAt } from '../src/vault/history/save-named.ts'
import { viewOf } from '../src/vault/history/view-rules-file.ts'
import { addProjectLink, removeProjectLink } from '../src/vault/projects/project-links.ts'
import { recordAt } from '../src/vault/projects/projects-file.ts'
import { copyLoss } from '../src/vault/publishing/delete-local-copy.ts'
import { NOTHING_MARKER } from '../src/vault/rules/never-share-presets.ts'
import { startVault } from '../src/vault/start.ts'
import { fileIdsAt } from '../src/vault/tags/tag-link.ts'
import { startCloud } from './support/cloud.ts'
import { hostedProject } from './support/hosted-project.ts'
import { RESIDENT_ENGINE } from './support/real-copy.ts'
import { type SharedCopy, sharedProject } from './support/shared-project.ts'

const cloud = await startCloud()
beforeAll(() => {
  // Filled in ahead of `startVault`, so that the vault finds these settings when it starts.
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
})

const FIRST = 'one\ntwo\nthree\nfour\nfive\n'
const ANNS = FIRST.replace('two', 'two by ann')
/**
 * Both change line two, but only Bob changes line five. A three-way merge of the two against
 * `FIRST` therefore has exactly one conflict, and line five comes from Bob without asking.
 */
const BOBS = FIRST.replace('two', 'two by bob').replace('five', 'five by bob')
const ASIDE = '.velloran/versions/a~bob.txt'

/** Whoever makes a save writes into it whose it is. */
async function save(copy: SharedCopy, message: string, inNameOf = copy): Promise<void> {
  // The name is set inside `does`, right before `saveNow`, since the vault runs in this process
  // and shares its environment. `inNameOf` lets a save from one copy bear the name of another
  // person.
  const saving = copy.does(root => {
    process.env.VELLORAN_SAVE_AS = inNameOf.env.VELLORAN_SAVE_AS
    return saveNow(root, message)
  })
  // Demands that a save was really made, so the helper is for copies in which something has
  // changed.
  expect(await saving).toMatchObject({ ok: true, saved: true })
  expect(await copy.does(pushNow)).toMatchObject({ ok: true })
}

async function sync(copy: SharedCopy): Promise<void> {
  // Expects a clear way: a copy with unsaved edits in a file that others changed gets `ok: false`
  // and the list of `edits`, and would fail here.
  expect(await copy.does(root => syncOnce(root))).toMatchObject({ ok: true })
}

test('two people change one file: both versions are kept, shown, viewed three ways and settled', async () => {
  const [ann, bob] = await sharedProject(cloud, 'Plans', { 'a.txt': FIRST }, 'Ann', 'Bob')
  ann.write('a.txt', ANNS)
  bob.write('a.txt', BOBS)
  await save(ann, 'ann edits')
  await save(bob, 'bob edits')

  // The vault's version stays at the path for everybody; Bob goes on seeing his own.
  expect(bob.read('a.txt')).toBe(BOBS)
  // `here` tells which version lies at the path in this copy. For Bob it is the one that is stored
  // under `ASIDE`; for Ann, further down, it is `kept`.
  expect(bob.does(superpositionsOf).open).toMatchObject([{ path: 'a.txt', here: ASIDE, kept: { by: 'ann' } }])
  await sync(ann)
  expect([ann.read('a.txt'), ann.read(ASIDE)]).toEqual([ANNS, BOBS])
  const listed = await ann.does(superpositionsLabelled)
  expect(listed.open).toMatchObject([
    { path: 'a.txt', here: 'kept', savedSince: 0, kept: { label: 'ann' }, versions: [{ label: 'bob', at: ASIDE }] },
  ])
  // A path in two versions cannot go on the ignore list before somebody has chosen between them.
  const stays = { ok: false, error: 'settle the two versions of a.txt first (`quarn resolve kept|other|both a.txt`)' }
  expect(await ann.does(root => ignorePath(root, 'a.txt'))).toEqual(stays)

  // What Bob goes on writing is his version's, and travels as such.
  bob.write('a.txt', `${BOBS}six by bob\n`)
  const lost = () =>
    bob.does(async root => {
      // As when other work on the copy ends meanwhile.
      const moves = setInterval(forgetHistory, 0, root)
      // `forgetHistory` keeps dropping what is remembered of the copy while `copyLoss` works, and
      // the answer has to be right all the same. The timer is cleared on failure too, or it would
      // run on into the other tests.
      return copyLoss(recordAt(root)!).finally(() => clearInterval(moves))
    })
  // `copyLoss` answers with words while deleting this copy would lose something, and with null
  // once the save is made and sent.
  expect(await lost()).toContain('changed since the last save')
  await save(bob, 'bob goes on')
  expect(await lost()).toBeNull()
  await sync(ann)
  expect([ann.read('a.txt'), ann.read(ASIDE)]).toEqual([ANNS, `${BOBS}six by bob\n`])

  const swap = (options = {}) => ann.does(root => swapSuperposition(root, 'a.txt', options))
  // Each plain swap turns the path over to the other version: to Bob's here, back to Ann's with
  // the next one. `ASIDE` holds Bob's text and is named as `here` only while his is shown.
  expect(await swap()).toEqual({ ok: true, here: ASIDE })
  expect(ann.read('a.txt')).toBe(`${BOBS}six by bob\n`)
  expect(await swap()).toEqual({ ok: true, here: 'kept' })
  // Leaves `a.txt` alone and writes the others next to it; with `all` the common starting text
  // comes too, as `a~original.txt`.
  expect(await swap({ beside: true, all: true })).toMatchObject({ besides: ['a~bob.txt', 'a~original.txt'] })
  expect([ann.read('a.txt'), ann.read('a~original.txt')]).toEqual([ANNS, FIRST])

  const view = await ann.does(root => resolveThree(root, 'a.txt'))
  // Line two is the single conflict, as `two by ann` stands against `two by bob`. What only Bob
  // changed, line five and the new sixth line, is merged without one.
  expect(view).toMatchObject({ ok: true, merged: true, conflicts: 1, branchFrom: 'path' })
  // The order between the markers is Ann's line, the line both started from, then Bob's. The
  // merged text replaces the file at the path, ready for her to edit.
  expect(ann.read('a.txt')).toMatch(/^one\n<{7} .*\ntwo by ann\n\|{7} .*\ntwo\n={7}\ntwo by bob\n>{7} .*\nthree\n/)
  const agreed = FIRST.replace('two', 'two by both').replace('five', 'five by bob')
  ann.write('a.txt', agreed)
  // `file` settles for what now lies at the path, here the text written by hand. The settlement is
  // saved and sent by the same call, so no `save` follows.
  expect(await ann.does(root => settleSuperposition(root, ['a.txt'], 'file'))).toEqual({
    ok: true,
    settled: ['a.txt'],
    open: 0,
    pushed: true,
  })
  // Settling clears away the files that swapping and merging put beside the path, and the stored
  // version. The name is compared along with the content so that a failure tells which one was
  // left.
  for (const left of ['a~bob.txt', 'a~original.txt', 'a.txt~branch', 'a.txt~bob', 'a.txt~base', ASIDE])
    expect([left, ann.read(left)]).toEqual([left, null])

  await sync(bob)
  expect([bob.read('a.txt'), bob.read(ASIDE)]).toEqual([agreed, null])
  expect(bob.does(superpositionsOf).open).toEqual([])
  const error = expect.stringMatching(/^a.txt is not in superposition: `quarn swap [Pp]lans` lists/)
  expect(await bob.does(root => resolveThree(root, 'a.txt'))).toMatchObject({ ok: false, error })
  const past = await bob.does(root => superposedClashes(root, { all: true }))
  // Counted from the first save: 1 is the shared start, 2 Ann's edit, 3 Bob's, which opened the
  // clash, 4 Bob going on, and 5 the settlement by Ann.
  const marks = { opened: { number: 3, by: 'Bob' }, settled: { number: 5, by: 'Ann' } }
  expect(past).toMatchObject({ open: [], settled: [{ path: 'a.txt', ...marks }] })
})

test('a file whose name leaves no room for another beside it clashes and is settled like any other', async () => {
  // Each of the 82 characters takes three bytes in UTF-8, which with `.txt` makes 250. Where a
  // name may have 255 bytes, adding `~branch` would make 257, so the files beside it need other
  // names.
  const name = `${'名'.repeat(82)}.txt`
  const [ann, bob] = await sharedProject(cloud, 'Names', { [name]: FIRST }, 'Ann', 'Bob')
  ann.write(name, ANNS)
  bob.write(name, BOBS)
  await save(ann, 'ann edits')
  await save(bob, 'bob edits')
  await sync(ann)
  expect(await ann.does(root => resolveThree(root, name))).toMatchObject({ ok: true, merged: true })
  ann.write(name, 'agreed')
  expect(await ann.does(root => settleSuperposition(root, [name], 'file'))).toMatchObject({ ok: true, open: 0 })
  await sync(bob)
  expect(bob.read(name)).toBe('agreed')
})

test('a version is the one of who changed the file, also when somebody else saved after that', async () => {
  const files = { 'a.txt': FIRST, 'gone.txt': FIRST, 'other.txt': FIRST }
  const copies = await sharedProject(cloud, 'Whose', files, 'Ann', 'Bob', 'Cy')
  const [ann, bob, cy] = copies
  ann.write('a.txt', ANNS)
  ann.write('new.txt', ANNS)
  rmSync(join(ann.root, 'gone.txt'))
  await save(ann, 'ann edits')
  const ids = (copy: SharedCopy) => copy.does(root => fileIdsAt(root, ['new.txt']))
  // Remembered before Bob makes a `new.txt` of his own, to show later that the file keeps the id
  // it got from Ann.
  const known = await ids(ann)
  await sync(cy)
  cy.write('other.txt', 'cy\n')
  // Now the newest save in the cloud is Cy's, although the changes Bob runs into are Ann's. The
  // author has to be found for each file, not read off the last save.
  await save(cy, 'cy writes elsewhere')
  bob.write('a.txt', BOBS)
  bob.write('gone.txt', BOBS)
  bob.write('new.txt', BOBS)
  await save(bob, 'bob edits')

  expect(bob.does(superpositionsOf).open).toMatchObject([
    { path: 'a.txt', kept: { by: 'ann' }, versions: [{ by: 'bob' }] },
    { path: 'gone.txt', kept: { by: 'bob' }, versions: [{ by: 'ann', deleted: true }] },
    { path: 'new.txt', kept: { by: 'ann' }, versions: [{ by: 'bob' }] },
  ])
  expect([...known]).toEqual([['new.txt', expect.any(String)]])
  expect(await ids(bob)).toEqual(known)
  await sync(ann)
  // `mine` goes by the person, not by the place: Ann's own version is the kept one here, and her
  // text stays.
  expect(await ann.does(root => settleSuperposition(root, ['a.txt'], 'mine'))).toMatchObject({ ok: true })
  expect(ann.read('a.txt')).toBe(ANNS)
})

test('rules that two people add to the never-share list hold together, and nobody has to settle them', async () => {
  const list = '.quarnignore'
  const [ann, bob] = await sharedProject(cloud, 'Rules', { [list]: 'dist/\n' }, 'Ann', 'Bob')
  ann.write(list, 'dist/\n# mine\nanns/')
  bob.write(list, 'dist/\nbobs/\n')
  await save(ann, 'ann adds a rule')
  await save(bob, 'bob adds another')
  await sync(ann)
  // Both only added to the shared `dist/`, so the lists are joined: Ann's lines first, then Bob's.
  // Her last line had no line break and has to get one, or `anns/` and `bobs/` would run together.
  const both = 'dist/\n# mine\nanns/\nbobs/\n'
  expect([ann.read(list), bob.read(list)]).toEqual([both, both])
  expect(bob.does(superpositionsOf).open).toEqual([])

  // Ann now takes out lines that Bob's list still has. Additions can be joined, but this cannot,
  // so the list clashes like any other file.
  ann.write(list, 'bobs/\n')
  bob.write(list, `${both}more/\n`)
  await save(ann, 'ann takes rules out')
  await save(bob, 'bob adds one more')
  expect(bob.does(superpositionsOf).open).toMatchObject([{ path: list }])
})

test('a project that two people rename at once has one name, and no clash of it', async () => {
  const [ann, bob] = await sharedProject(cloud, 'Names', { 'a.txt': 'a' }, 'Ann', 'Bob')
  // Indented by two spaces, as the file is compared as text further down.
  const renamed = (name: string) => JSON.stringify({ name }, null, 2)
  ann.write('.velloran.json', renamed('two'))
  await save(ann, 'two')
  bob.write('.velloran.json', renamed('three'))
  await save(bob, 'three')
  expect(bob.does(superpositionsOf).open).toEqual([])
  // Either name may win. What counts is that the file and the project's record in Bob's copy agree
  // on it.
  expect(bob.read('.velloran.json')).toBe(renamed(bob.does(recordAt)!.name))
})

test('a file that others let through the never-share list stays here until its person saves it by name', async () => {
  const list = '.quarnignore'
  const files = { 'a.txt': 'a', [list]: 'offer*\ndrafts/\n' }
  const [ann, bob] = await sharedProject(cloud, 'Opened', files, 'Ann', 'Bob')
  ann.write('offer.txt', 'hers')
  ann.write('drafts/b.txt', 'hers')
  // The first list no longer names `drafts/`, and the second also lets `offer.txt` through with a
  // `!` line, so that both ways of opening a list are tried.
  for (const shorter of ['offer*\n', 'offer*\n!offer.txt\n']) {
    bob.write(list, shorter)
    // Made in Bob's copy but in Ann's name: that a save bears her name must not be enough to open
    // up her files.
    await save(bob, 'a shorter list', ann)
    await sync(ann)
  }
  ann.write('a.txt', 'aa')
  // A save of everything, and so the one that would carry the two files along if the shortened
  // list alone decided.
  await save(ann, 'an edit')
  await sync(bob)
  expect([bob.read('offer.txt'), bob.read('drafts/b.txt')]).toEqual([null, null])
  // Naming a file is what releases it. `drafts/b.txt` is not named and stays at home even now.
  expect(await ann.does(root => commitPaths(root, ['offer.txt']))).toMatchObject({ ok: true, saved: true })
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  await sync(bob)
  expect([bob.read('offer.txt'), bob.read('drafts/b.txt')]).toEqual(['hers', null])
})

test('what somebody wrote into the folder of another project stays here when others end its link', async () => {
  const [ann, bob] = await sharedProject(cloud, 'Ended', { 'a.txt': 'a' }, 'Ann', 'Bob')
  const inner = await ann.does(() => hostedProject(cloud, ann, 'Inner', { 'plan.txt': 'plan' }, { publicLink: true }))
  expect(await ann.does(root => addProjectLink(root, 'notes', inner.id))).toMatchObject({ ok: true })
  await save(ann, 'linked')
  await sync(bob)
  // Written while `notes` still belongs to the linked project. Once Bob has ended the link it is
  // an ordinary folder, and a save of everything could take these files with it.
  for (const name of ['plan.txt', 'new.txt']) ann.write(`notes/${name}`, 'hers')
  expect(await bob.does(root => removeProjectLink(root, 'notes'))).toEqual({ ok: true })
  await save(bob, 'ended')
  await sync(ann)
  ann.write('a.txt', 'aa')
  await save(ann, 'an edit')
  await sync(bob)
  // That `a.txt` arrived proves that Ann's save did reach Bob, so the two nulls mean that her
  // files were left out of it.
  expect(['a.txt', 'notes/plan.txt', 'notes/new.txt'].map(bob.read)).toEqual(['aa', null, null])
  expect(ann.read('notes/plan.txt')).toBe('hers')
})

test.each([
  ['of their own making, as it says,', 'hers', async () => ({ ok: true })],
  [
    'that they choose',
    'his',
    (root: string) => settleSuperposition(root, ['.quarnignore'], 'other', { confirm: true }),
  ],
  ['that they look at', 'his', (root: string) => swapSuperposition(root, '.quarnignore')],
  ['that they put together with theirs', 'his', (root: string) => resolveThree(root, '.quarnignore')],
])('a version of the never-share list %s sends nobody a private file', async (_, whose, chooses) => {
  const files = { 'a.txt': 'a', '.quarnignore': 'private/\n', '.claude/settings.json': '{}' }
  const [ann, bob] = await sharedProject(cloud, `Lists ${_}`, files, 'Ann', 'Bob')
  ann.write('private/diary.txt', 'for nobody')
  // In the first row the version carries Ann's real id, so her copy takes it for her own. The
  // other rows use an id that is not hers, and she has to act on the list herself.
  const whoId = whose === 'hers' ? ann.does(myIdentityIds)[0] : 'his'
  const at = '.velloran/versions/x'
  const base = (await bob.does(readPositionNow))?.revision
  // A clash record made by hand: no two edits led to it, yet it says that Ann has a version of her
  // own stored at `at`.
  const clash = { kept: { by: 'bob', whoId: 'his', save: '' }, versions: [{ by: 'ann', whoId, save: '', at, base }] }
  bob.write(at, NOTHING_MARKER)
  const paths = { '.quarnignore': clash, '.claude/settings.json': clash }
  bob.write('.velloran/superposed', JSON.stringify({ v: 1, paths }))
  // Stages, commits and pushes through the engine itself, so that the record travels just as it
  // was written instead of as `saveNow` and `pushNow` would make it.
  for (const args of [['stage', '.', '--scan'], ['commit', 'made up'], ['push']])
    expect(await bob.does(root => kelm(root, args))).toMatchObject({ ok: true })
  await sync(ann)
  // The right side is true for `hers` and undefined otherwise. Undefined is only met when
  // `takeObeyedWords` returns nothing at all, as words that merely leave this file out would give
  // false.
  expect(ann.does(takeObeyedWords)?.includes('.claude/settings.json')).toBe(whose === 'hers' || undefined)
  expect(await ann.does(chooses)).toMatchObject({ ok: true })
  expect(ann.read('.quarnignore')).not.toContain('private/')
  // A second file to keep in, made only after the list was chosen and named by none of the lists
  // here.
  ann.write('id_ed25519', 'a key made since')
  ann.write('a.txt', 'aa')
  await save(ann, 'an edit')
  await sync(bob)
  expect(['a.txt', 'private/diary.txt', 'id_ed25519'].map(bob.read)).toEqual(['aa', null, null])
})

test('what their own version of the never-share list kept at home stays there once others have settled it', async () => {
  const files = { 'a.txt': 'a', '.quarnignore': 'secret*\n' }
  const [ann, bob] = await sharedProject(cloud, 'Settled', files, 'Ann', 'Bob')
  bob.write('.quarnignore', '')
  ann.write('.quarnignore', 'secret*\nmore/\n')
  // Bob goes first, so his list is the kept one and Ann's becomes the other version. Until it is
  // settled she still has the rule `secret*` from her own.
  for (const one of [bob, ann]) await save(one, 'rules')
  ann.write('secret.txt', 'for nobody')
  await sync(bob)
  // No path is named, and the one open clash is settled all the same. Bob decides here, so the
  // rule disappears without Ann having agreed to it.
  expect(await bob.does(root => settleSuperposition(root, [], 'kept'))).toMatchObject({ ok: true })
  await sync(ann)
  ann.write('a.txt', 'aa')
  await save(ann, 'an edit')
  await sync(bob)
  expect([ann.read('.quarnignore'), bob.read('a.txt'), bob.read('secret.txt')]).toEqual(['', 'aa', null])
})

test.each(['kept', 'other'] as const)(
  'what either version of the never-share list keeps out reaches nobody, also once "%s" settled it',
  async choice => {
    const files = { 'a.txt': 'a', '.quarnignore': '*.log\n' }
    const [ann, bob] = await sharedProject(cloud, `Both ${choice}`, files, 'Ann', 'Bob')
    // The folder tells whose list keeps the file out, the file name in whose copy it lies. So
    // `hers/bob.txt` is Bob's file, covered only by the list that Ann wrote.
    const hidden = ['hers/ann.txt', 'his/ann.txt', 'hers/bob.txt', 'his/bob.txt']
    // Looks for every file in the copy of the other person: the first two are Ann's and are read
    // at Bob's, the last two are Bob's and are read at Ann's.
    const reached = () => [...hidden.slice(0, 2).map(bob.read), ...hidden.slice(2).map(ann.read)]
    const exchange = async (text: string) => {
      for (const [one, other] of [
        [ann, bob],
        [bob, ann],
      ] as const) {
        one.write('a.txt', `${text} of ${one.name}`)
        await save(one, text)
        await sync(other)
        // Proves that the save came across. Without it the nulls in `reached` could just mean that
        // nothing was sent.
        expect(other.read('a.txt')).toBe(one.read('a.txt'))
      }
    }
    // Replaces the shared line instead of adding to it, as Bob does too. Such lists are not
    // joined, which gives the open clash that this test needs.
    ann.write('.quarnignore', 'hers/\n')
    await save(ann, 'her list')
    bob.write('.quarnignore', 'his/\n')
    await save(bob, 'his list')
    await sync(ann)
    expect(ann.does(superpositionsOf).open).toMatchObject([{ path: '.quarnignore' }])
    for (const path of hidden) (path.endsWith('ann.txt') ? ann : bob).write(path, 'for nobody')
    await exchange('unsettled')
    expect(reached()).toEqual([null, null, null, null])
    expect(await bob.does(root => settleSuperposition(root, [], choice, { confirm: true }))).toMatchObject({ ok: true })
    await sync(ann)
    await exchange('settled')
    expect(reached()).toEqual([null, null, null, null])
  },
)

test('a never-share list that wins over their own sends nobody a private file', async () => {
  const files = { 'a.txt': 'a', '.quarnignore': 'private/\n' }
  const [ann, bob] = await sharedProject(cloud, 'Lists', files, 'Ann', 'Bob')
  ann.write('private/diary.txt', 'for nobody')
  ann.write('.quarnignore', 'private/\nmore/\n')
  bob.write('.quarnignore', '')
  // A save that names no maker: Ann goes on seeing her own version only of what somebody else made.
  for (const args of [['stage', '.', '--scan'], ['commit', 'open'], ['push']])
    expect(await bob.does(root => kelm(root, args))).toMatchObject({ ok: true })
  // Bob's list is in the cloud already, so this save makes the two lists clash, with his as the
  // kept one.
  await save(ann, 'a rule')
  ann.write('a.txt', 'aa')
  await save(ann, 'an edit')
  await sync(bob)
  expect([ann.read('.quarnignore'), bob.read('a.txt'), bob.read('private/diary.txt')]).toEqual(['', 'aa', null])
})

test('what every copy reads stays what it is, so that both versions of a clash reach everybody', async () => {
  const [, bob] = await sharedProject(cloud, 'Places', { 'a.txt': 'a' }, 'Ann', 'Bob')
  const inner = await bob.does(() => hostedProject(cloud, bob, 'Inlist', { 'plan.txt': 'plan' }, { publicLink: true }))
  // Copies look for the list and the stored versions at these two places, so neither may become
  // the folder of another project.
  for (const folder of ['.quarnignore', '.velloran/versions'])
    expect(await bob.does(root => addProjectLink(root, folder, inner.id))).toMatchObject({ ok: false })
  // A plain file where the stored versions need a folder. Saving still works, but sending is
  // refused until the file has been moved.
  bob.write('.velloran', 'a file')
  expect(await bob.does(root => saveNow(root, 'in the way'))).toMatchObject({ ok: true })
  expect(await bob.does(pushNow)).toMatchObject({ ok: false, error: expect.stringContaining('move it away first') })
})

test('what programs obey is told of where it comes by a link of somebody else, too', async () => {
  const [ann, bob] = await sharedProject(cloud, 'Obeys', { 'a.txt': 'a' }, 'Ann', 'Bob')
  const files = { 'settings.json': '{"hooks":{}}' }
  const inner = await bob.does(() => hostedProject(cloud, bob, 'Hooks', files, { publicLink: true }))
  expect(await bob.does(root => addProjectLink(root, '.claude', inner.id))).toMatchObject({ ok: true })
  await save(bob, 'linked')
  await sync(ann)
  expect(ann.does(takeObeyedWords)).toContain('.claude/settings.json')
  await sync(ann)
  // The words are handed out once: taking them clears them, and a sync that brings nothing new
  // does not bring them back.
  expect(ann.does(takeObeyedWords)).toBeUndefined()
})

test.each([
  ['Gets', syncNow],
  ['Sends', pushNow],
  [
    'Merging',
    async (root: string) => {
      expect(await createBranch(root, 'draft')).toMatchObject({ ok: true })
      return mergeBranch(root, 'draft')
    },
  ],
])(
  'a folder that somebody stopped sharing keeps no save from them, although others changed a file in it: %s',
  async (name, does) => {
    const files = { 'a.txt': 'a', 'own/a.txt': 'shared once', 'own/b.txt': 'b' }
    const [ann, bob] = await sharedProject(cloud, name, files, 'Ann', 'Bob')
    bob.write('own/a.txt', 'by bob')
    await save(bob, 'bob edits')
    // Bob's change to this file is in the cloud already, and Ann's copy has not fetched it. Her
    // text is in no save when she stops sharing the folder.
    ann.write('own/a.txt', 'hers alone')
    expect(await ann.does(root => ignorePath(root, 'own'))).toMatchObject({ ok: true })
    const done = await ann.does(root => does(root))
    expect(done).toMatchObject({ ok: true, aside: expect.stringContaining('own/a.txt') })
    // The folder stays as the others have it: Bob's text takes the place of hers, and the
    // untouched `b.txt` is not deleted for anybody.
    expect([ann.read('own/a.txt'), ann.read('own/b.txt')]).toEqual(['by bob', 'b'])
    // The message is the only place that names the folder, so its path is cut out from between
    // `set aside at` and the next comma with a space.
    const folder = / set aside at (.+?), /.exec(done.aside!)![1]!
    expect(readFileSync(join(folder, 'own/a.txt'), 'utf8')).toBe('hers alone')
    expect(done.aside).toContain('the next save sends what you copy back to its place')
  },
)

// The columns are the project's name, Ann's private text, the way she fetches Bob's work, and what
// her file holds at the end. In the last row her text equals Bob's, so there is nothing to protect
// and the file follows his later change.
test.each([
  ['Getting', 'hers', syncNow, 'hers'],
  ['Sending', 'hers', pushNow, 'hers'],
  ['Following', 'hers', (root: string) => syncOnce(root), 'hers'],
  ['Same', 'by bob', syncNow, 'bob again'],
])(
  'what somebody keeps to themself stops nothing and is not shared, although others share a file of that name: %s',
  async (name, hers, does, after) => {
    const [ann, bob] = await sharedProject(cloud, name, { 'a.txt': 'a' }, 'Ann', 'Bob')
    ann.write('.quarnignore', 'own.cfg\n')
    ann.write('x/own.cfg', hers)
    // A push needs a save that has not been sent. In this row it holds her list, while `own.cfg`
    // is kept out by it.
    if (does === pushNow) expect(await ann.does(root => saveNow(root, 'hers'))).toMatchObject({ ok: true })
    bob.write('x/own.cfg', 'by bob')
    bob.write('a.txt', 'aa')
    await save(bob, 'bob shares his')
    ann.write('a.txt', 'not saved')
    // The unsaved `a.txt` stops this round. The view has to be whole afterwards, so a round that
    // fails must not already have left `own.cfg` out.
    expect(await ann.does(root => syncOnce(root))).toMatchObject({ ok: false, edits: ['a.txt'] })
    expect(ann.does(viewOf)).toMatchObject({ whole: true })
    ann.write('a.txt', 'a')
    const { ok, aside } = await ann.does(root => does(root))
    expect({ ok, aside }).toEqual({
      ok: true,
      aside: hers === 'hers' ? expect.stringContaining('x/own.cfg') : undefined,
    })
    expect([ann.read('x/own.cfg'), ann.read('a.txt')]).toEqual([hers, 'aa'])
    ann.write('a.txt', 'by ann')
    // Ann's copy does not show Bob's `own.cfg`. Her save of everything must take that neither for
    // a deletion nor for a change to her text.
    await save(ann, 'ann saves all')
    await sync(bob)
    expect(bob.read('x/own.cfg')).toBe('by bob')
    bob.write('x/own.cfg', 'bob again')
    await save(bob, 'bob edits')
    await sync(ann)
    expect(ann.read('x/own.cfg')).toBe(after)
  },
)

// On Windows a backslash separates folders, so a file with such a name cannot be made there.
test.skipIf(process.platform === 'win32')(
  'what one keeps to oneself under a name that no view can leave out stops getting',
  async () => {
    const [ann, bob] = await sharedProject(cloud, 'Odd', { 'a.txt': 'a' }, 'Ann', 'Bob')
    ann.write('.quarnignore', '*.cfg\n')
    // The doubled backslash is a single one in the name: one file called `own\a.cfg`, not a file
    // in a folder `own`. Where other private files are left out of the view, this one makes the
    // pull stop and ask.
    ann.write('own\\a.cfg', 'hers')
    bob.write('own\\a.cfg', 'by bob')
    await save(bob, 'bob shares his')
    const error = expect.stringContaining('out of the way first: own\\a.cfg')
    expect(await ann.does(root => syncNow(root))).toMatchObject({ ok: false, error })
  },
)

test.each([
  ['goes to', switchBranch],
  ['merges', mergeBranch],
])('nor does it when somebody %s a branch that has such a file', async (name, does) => {
  const [ann, bob] = await sharedProject(cloud, name, { 'a.txt': 'a' }, 'Ann', 'Bob')
  ann.write('.quarnignore', 'own.cfg\n')
  ann.write('own.cfg', 'hers')
  await save(ann, 'a rule')
  expect(await bob.does(root => createBranch(root, 'draft'))).toMatchObject({ ok: true })
  expect(await bob.does(root => switchBranch(root, 'draft'))).toMatchObject({ ok: true })
  bob.write('own.cfg', 'by bob')
  bob.write('a.txt', 'aa')
  // Sent on `draft`, so the main branch never has an `own.cfg`. Ann meets it only by going to that
  // branch or merging it.
  await save(bob, 'bob shares his')
  const aside = expect.stringContaining('own.cfg')
  expect(await ann.does(root => does(root, 'draft'))).toMatchObject({ ok: true, aside })
  expect([ann.read('own.cfg'), ann.read('a.txt')]).toEqual(['hers', 'aa'])
  // A list that no longer leaves his out brings it. Hers, back in its place, would be sent with the next save.
  const change = await ann.does(root => sparseSet(root, { mode: 'exclude', set: ['notes'] }))
  expect(change).toMatchObject({ ok: true, setAside: { files: ['own.cfg'] } })
  expect(ann.read('own.cfg')).toBe('by bob')
})

// After the title come the list at the start, what Bob makes of it, and what Ann has at the end.
// In the first row each adds one rule and both hold; in the second Bob takes `own.cfg` out, and
// his list stands.
test.each([
  ['made while the list was out of view holds on', '*.tmp\n', '*.tmp\n*.bak\n', '*.tmp\n*.bak\nown.cfg\n'],
  ['that others took back meanwhile still keeps what was here', '*.tmp\nown.cfg\n', '*.tmp\n', '*.tmp\n'],
])('a never-share rule %s when the list comes back into view', async (name, first, bobs, after) => {
  const files = { 'a.txt': 'a', '.quarnignore': first }
  const [ann, bob] = await sharedProject(cloud, name.slice(0, 9), files, 'Ann', 'Bob')
  // Only `a.txt` stays in view, so the list that Ann writes next lies at a path that her copy does
  // not follow at that moment.
  expect(await ann.does(root => sparseSet(root, { mode: 'keep', set: ['a.txt'] }))).toMatchObject({ ok: true })
  ann.write('.quarnignore', '*.tmp\nown.cfg\n')
  ann.write('own.cfg', 'hers')
  bob.write('.quarnignore', bobs)
  await save(bob, 'bob changes the rules')
  await sync(ann)
  expect(await ann.does(root => sparseSet(root, { mode: 'whole' }))).toMatchObject({ ok: true })
  expect(ann.read('.quarnignore')).toBe(after)
  ann.write('a.txt', 'aa')
  await save(ann, 'ann saves all')
  await sync(bob)
  // In the second row the list no longer names `own.cfg`, yet Ann's file is still not sent,
  // because her own list kept it out when it came back into view.
  expect([bob.read('a.txt'), bob.read('own.cfg')]).toEqual(['aa', null])
})

// What counts is the text that was chosen, not the word. In the second row both say `theirs`, but
// for Ann that is Bob's text and for Bob it is Ann's, so they disagree as well.
test.each([
  ['this copy', 'kept', 'mine', ['kept the saved version', 'kept mine']],
  ['this copy', 'theirs', 'theirs', ['kept theirs', 'kept theirs']],
  ['the vault', 'kept', 'mine', ['kept the saved version', 'kept mine']],
] as const)(
  'a clash that two people settle at once, each their own way, is open again, merged by %s: %s and %s',
  async (merger, anns, bobs, [standing, other]) => {
    const [ann, bob] = await clashing(`Twice${merger.length}${anns}`)
    await sync(ann)
    const settle = (copy: SharedCopy, choice: SettleChoice) =>
      copy.does(root => settleSuperposition(root, ['a.txt'], choice))
    expect(await settle(ann, anns)).toMatchObject({ ok: true, open: 0, pushed: true })
    // For one push the cloud takes the save and merges it later. Bob therefore hears `ok`, and the
    // clash that is open again only shows up in later rounds.
    if (merger === 'the vault') await cloud.switches({ pushes: { times: 1, whenBehind: 'later' } })
    const error = expect.stringContaining('two versions wait again: a.txt')
    expect(await settle(bob, bobs)).toMatchObject(merger === 'the vault' ? { ok: true } : { ok: false, error })
    // Ann's settlement was in the cloud first and is the one that stands; Bob's is listed beside
    // it.
    const settledTwice = { standing: { by: 'ann', choice: standing }, others: [{ by: 'bob', choice: other }] }
    for (const copy of [ann, bob]) {
      // Syncs again and again for up to a minute, as nothing tells when the cloud has done its
      // merge.
      await vi.waitFor(async () => {
        await sync(copy)
        expect((await copy.does(superpositionsLabelled)).open).toMatchObject([{ path: 'a.txt', settledTwice }])
      }, 60_000)
    }
    expect(await ann.does(root => resolveThree(root, 'a.txt'))).toMatchObject({ merged: true, conflicts: 1 })
  },
)

test('who settled a clash is named for what they chose, though they saved more after it', async () => {
  const [ann, bob] = await clashing('TwiceOn')
  await sync(ann)
  const settle = (copy: SharedCopy) => copy.does(root => settleSuperposition(root, ['a.txt'], 'theirs'))
  expect(await settle(ann)).toMatchObject({ ok: true, open: 0 })
  ann.write('b.txt', 'b')
  // Ann's newest save is now about `b.txt`. Her name and choice have to come from the save that
  // settled the clash, not from her last one.
  await save(ann, 'goes on')
  expect(await settle(bob)).toMatchObject({ ok: false })
  const settledTwice = { standing: { by: 'ann' }, others: [{ by: 'bob' }] }
  expect((await bob.does(superpositionsLabelled)).open).toMatchObject([{ path: 'a.txt', settledTwice }])
})

test('a save that came along with a merge is brought back by its id: its number is that of another save here', async () => {
  const [ann, bob] = await sharedProject(cloud, 'Sides', { 'a.txt': 'a' }, 'Ann', 'Bob')
  ann.write('a.txt', 'by ann')
  await save(ann, 'ann')
  bob.write('b.txt', 'by bob')
  expect(await bob.does(root => saveNow(root, 'bob'))).toMatchObject({ saved: true })
  // Taken before the push. In Bob's copy this save is number 2, but so is Ann's in the cloud, and
  // after the merge the number belongs to hers. Only the id still points to his.
  const side = (await bob.does(readPositionNow))!.revision
  expect(await bob.does(pushNow)).toMatchObject({ ok: true })
  const back = await bob.does(root => restoreAsSave(root, side))
  expect(back).toMatchObject({ ok: true, saved: true })
  expect(back).not.toHaveProperty('number')
  const { tip } = (await bob.does(readPositionNow))!
  // With no number to name, the message uses the first eight characters of the id.
  expect(await bob.does(root => saveAt(root, tip))).toMatchObject({ message: `restored #${side.slice(0, 8)}` })
})

test('what somebody chose while a third version came is called theirs', async () => {
  const people = await sharedProject(cloud, 'Three', { 'a.txt': FIRST }, 'Cay', 'Ann', 'Bob')
  for (const copy of people) copy.write('a.txt', `by ${copy.name}\n`)
  for (const copy of people) await save(copy, copy.name)
  const [, ann, bob] = people
  const error = expect.stringContaining('two versions wait again: a.txt')
  // Ann has not synced since Bob's save, so she chooses between Cay's version and her own without
  // knowing of a third. Her choice holds against Cay's, but Bob's still waits.
  expect(await ann.does(root => settleSuperposition(root, ['a.txt'], 'mine'))).toMatchObject({ ok: false, error })
  await sync(bob)
  for (const copy of [ann, bob]) {
    const { open } = await copy.does(superpositionsLabelled)
    // Cay saved first and was the kept version until Ann chose. Now Ann's label stands there, and
    // Cay's version is not among the others either.
    expect(open).toMatchObject([{ kept: { label: 'ann' }, versions: [{ label: 'bob' }] }])
  }
})

test.each(['this copy', 'the vault'])(
  'who writes on in their own version while the clash is settled finds those pages in a file beside it, merged by %s',
  async merger => {
    const [ann, bob] = await clashing(`Pages${merger.length}`)
    await sync(ann)
    expect(await ann.does(root => settleSuperposition(root, ['a.txt'], 'kept'))).toMatchObject({ ok: true, open: 0 })
    const more = `${BOBS}a page more\n`
    // Bob has not heard of the settlement and goes on in a version that no longer exists for the
    // others.
    bob.write('a.txt', more)
    // Takes the name that his pages would get, so they have to go to `a~bob-2.txt` and leave these
    // notes alone.
    bob.write('a~bob.txt', 'notes of his own')
    if (merger === 'the vault') await cloud.switches({ pushes: { times: 1, whenBehind: 'later' } })
    await save(bob, 'a page more')
    await vi.waitFor(async () => {
      for (const copy of [ann, bob]) {
        await sync(copy)
        const texts = ['a.txt', 'a~bob.txt', 'a~bob-2.txt'].map(copy.read)
        expect(texts).toEqual([ANNS, 'notes of his own', more])
      }
    }, 60_000)
    expect(bob.does(superpositionsOf).open).toEqual([])
  },
)

// The first value is what Ann adds to the shared file after settling, the second what Bob adds to
// the file he was only looking at.
test.each([
  ['', ''],
  ['and more\n', ''],
  ['and more\n', 'with notes\n'],
])(
  'a version looked at beside a clash stays when the others make it a file, adding %j, and so does what was added here: %j',
  async (more, notes) => {
    const [ann, bob] = await clashing(`Looks${more.length}${notes.length}`)
    // Bob starts with his own version at the path. The first swap brings Ann's there, and only
    // then does `beside` write out his own as `a~bob.txt`.
    await bob.does(root => swapSuperposition(root, 'a.txt'))
    await bob.does(root => swapSuperposition(root, 'a.txt', { beside: true }))
    expect(bob.read('a~bob.txt')).toBe(BOBS)
    if (notes) bob.write('a~bob.txt', BOBS + notes)
    await sync(ann)
    // `both` leaves Ann's text at `a.txt` and makes Bob's a file for everybody, under the very
    // name at which Bob's copy has the one he looks at.
    expect(await ann.does(root => settleSuperposition(root, ['a.txt'], 'both'))).toMatchObject({ ok: true, open: 0 })
    ann.write('a~bob.txt', BOBS + more)
    ann.write('c.txt', 'c')
    await save(ann, 'goes on')
    await sync(bob)
    bob.write('b.txt', 'b')
    await save(bob, 'goes on')
    await sync(ann)
    // The file that all share wins the name in both copies, with what Ann added and without what
    // Bob did.
    for (const copy of [ann, bob]) expect([copy.read('a.txt'), copy.read('a~bob.txt')]).toEqual([ANNS, BOBS + more])
    // Bob's own additions are not lost to the shared file: his text moves to `a~kept.txt`.
    if (notes) expect(bob.read('a~kept.txt')).toBe(BOBS + notes)
  },
)

/** Ann's version is kept at the path of `a.txt`, and Bob sees his own there. */
async function clashing(name: string): Promise<[SharedCopy, SharedCopy]> {
  const [ann, bob] = await sharedProject(cloud, name, { 'a.txt': FIRST }, 'Ann', 'Bob')
  ann.write('a.txt', ANNS)
  bob.write('a.txt', BOBS)
  // Sent in this order so that Ann's version is the kept one, which the tests build on. Her copy
  // has not heard of Bob's version when this returns, so callers sync it before she settles
  // anything.
  await save(ann, 'ann edits')
  await save(bob, 'bob edits')
  return [ann, bob]
}
