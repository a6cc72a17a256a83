/*
 * Drives the engine through whole commands on real folders: a test makes a project, writes files,
 * stages, saves or syncs them, and checks the printed text, the records or the files left behind.
 * Where commands alone can't bring about a state, a test opens the store or the copy itself, to
 * hold a lock, damage rows or act in the middle of a move. Saves are numbered from 1 in the order
 * they are made, and later steps name them by that number or by the signature that save returns.
 */
import { spawnSync } from 'node:child_process'
import {
  chmodSync,
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { sleepSync } from '../../src/base/sleep-sync.ts'
import { engineCopy, KELM, kelm, newProject } from '../../test/support/engine.ts'
import { canBeOthers } from '../../test/support/other-users.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { closeStore, openStore } from '../store/database.ts'
import { hashOf } from '../store/hashes.ts'
import { needSave } from '../store/saves.ts'
import { closeCopy, openCopy } from './copy.ts'
import { replaceFiles } from './disk/replace-files.ts'
import { moveCopy } from './move-copy.ts'
import { positionOf } from './position.ts'

test('a save takes what is staged, and other edits stay changes', async () => {
  const copy = await newProject()
  expect((await copy.run('status')).out).toMatch(/^On branch main$/m)
  const first = await copy.save('one', { 'a.txt': 'a', 'b/c.txt': 'c' })
  // Both files are edited but one is staged, so the second save holds a.txt and b/c.txt stays as
  // the one difference.
  copy.write({ 'a.txt': 'a2', 'b/c.txt': 'c2' })
  expect((await copy.run('stage', 'a.txt')).out).toBe('1 files (1 modified, 0 added, 0 deleted, 0 moved)')
  expect((await copy.run('status')).out).toContain('Changes staged for commit:\nM a.txt')
  // The message begins with a dash and must still be taken as the message, not as a flag.
  const { out } = await copy.run('commit', '-2-', '--non-interactive', '--metadata', 'velloran.by', 'person')
  expect(out).toMatch(/^Revision : 2\nSignature : \w{64}$/)
  expect(await copy.records('fileDiff', 'diff')).toMatchObject([{ path: 'b/c.txt', action: 'modify' }])
  // History runs from the newest save back, and the first save has no parent.
  expect(await copy.records('revisionHistoryEntry', 'history', '9')).toMatchObject([
    { revisionNumber: 2, parent: [first] },
    { revisionNumber: 1, revision: first, parent: [] },
  ])
  const metadata = await copy.records('metadata', 'history', '1')
  expect(metadata).toContainEqual({ key: 'message', value: { data: '-2-' } })
  expect(metadata).toContainEqual({ key: 'velloran.by', value: { data: 'person' } })
})

test('a file keeps its id and its history when it moves', async () => {
  const copy = await newProject()
  await copy.save('one', { 'old.txt': 'long enough to know', 'gone.txt': 'gone' })
  const [before] = await copy.records('fileInfo', 'file', 'info', join(copy.root, 'old.txt'))
  // The text of old.txt turns up at new/name.txt, which makes a move. gone.txt and added.txt have
  // no text in common, so they count as one deletion and one addition.
  copy.write({ 'old.txt': null, 'gone.txt': null, 'new/name.txt': 'long enough to know', 'added.txt': 'added' })
  expect((await copy.run('stage', '.')).out).toBe('3 files (0 modified, 1 added, 1 deleted, 1 moved)')
  await copy.save('two')
  const [after] = await copy.records('fileInfo', 'file', 'info', join(copy.root, 'new/name.txt'))
  // Apart from the path the whole record must be equal, the id included.
  expect(after).toEqual({ ...before, path: 'new/name.txt' })
  await copy.save('three', { 'new/name.txt': 'changed' })
  const history = (path: string) => copy.records('fileHistory', 'file', 'history', join(copy.root, path), '9')
  expect((await history('new/name.txt')).map(row => [row.revisionNumber, row.action, row.fromPath])).toEqual([
    [3, 'modify', undefined],
    [2, 'move', 'old.txt'],
    [1, 'add', undefined],
  ])
  // The old path leads to the same file up to its move, so saves 2 and 1 are listed and the later
  // edit in 3 is not.
  expect((await history('old.txt')).map(row => row.revisionNumber)).toEqual([2, 1])
  expect(await history('never.txt')).toEqual([])
})

// Windows has no permission bits for group and others that chmod could take away.
test.skipIf(process.platform === 'win32')(
  'a file that its person closed to others is closed when it comes back',
  async () => {
    const copy = await newProject()
    copy.write({ 'diary.txt': 'one', 'open.txt': 'one' })
    chmodSync(join(copy.root, 'diary.txt'), 0o600)
    const first = await copy.save('one')
    // Both files are deleted here, so the sync below has to create them anew and can't just keep
    // the mode of a file that is there.
    await copy.save('two', { 'diary.txt': null, 'open.txt': null })
    await copy.run('sync', first, '--reset')
    const modeOf = (name: string) => statSync(join(copy.root, name)).mode & 0o777
    expect(modeOf('diary.txt')).toBe(0o600)
    expect(modeOf('open.txt')).not.toBe(0o600)
    // Content written out to another path must be as closed as the file it comes from.
    await copy.run('file', 'write', '--path', 'diary.txt', '--output', join(copy.root, '.quarn/read'))
    expect(modeOf('.quarn/read')).toBe(0o600)
  },
)

test('what an external drive keeps of a deleted file that is open still is no new one', async () => {
  const copy = await newProject()
  // FUSE and NFS give such names, a prefix and a row of hex digits, to a deleted file that a
  // program still has open. A plain .nfs has no digits and is an ordinary file, so it is the one
  // that counts.
  copy.write({ '.fuse_hidden0000007a0000007b': 'old', 'sub/.nfs00000000000a1b2c00000001': 'old', '.nfs': 'notes' })
  expect(await copy.records('fileDiff', 'diff')).toMatchObject([{ path: '.nfs' }])
  expect((await copy.run('stage', '.')).out).toMatch(/^1 files/)
})

test('a file that went and came back as it was is no difference, and the same file', async () => {
  const copy = await newProject()
  const first = await copy.save('one', { 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c' })
  const idOf = async (path: string) =>
    (await copy.records('fileInfo', 'file', 'info', join(copy.root, path)))[0]?.context
  const [a, c] = [await idOf('a.txt'), await idOf('c.txt')]
  // a.txt is simply gone after this save, while the content of c.txt moves on to moved.txt and
  // takes the id along.
  await copy.save('two', { 'a.txt': null, 'c.txt': null, 'moved.txt': 'c' })
  const third = await copy.save('three', { 'a.txt': 'a', 'b.txt': 'b2', 'c.txt': 'c' })
  expect(await idOf('a.txt')).toBe(a)
  // One that moved away is there still.
  expect([await idOf('moved.txt'), (await idOf('c.txt')) === c]).toEqual([c, false])
  // From the first to the third save, a.txt and c.txt hold the same content at the same path, so
  // neither is listed, although c.txt has a new id by now.
  const differing = await copy.records('revisionDiffFile', 'revision', 'diff', first, '--target', third)
  expect(differing.map(row => row.path)).toEqual(['b.txt', 'moved.txt'])
})

test('what is not the project’s stays out of saves, and what a save holds stays in', async () => {
  const copy = await newProject()
  await copy.save('one', { 'kept.log': 'saved before the rule' })
  copy.write({
    '.quarnignore': 'node_modules/\n*.log\n!/node_modules/keep.me\n!.env\n',
    'new.log': '',
    'node_modules/a/index.js': '',
    'node_modules/keep.me': '',
    '.env': 'secret',
    'other/.quarn/id': 'another project',
    'other/file.txt': '',
    'deep/.KELM/state': '',
    'deep/file.txt': '',
    'kept.log': 'changed',
  })
  // This second rule file wins over the first: .quarnignore lets .env in again, yet .env is
  // missing from what is staged.
  writeFileSync(join(copy.root, '.quarn/ignore'), '.env\n')
  symlinkSync('/etc', join(copy.root, 'link'))
  await copy.run('stage', '.', '--scan')
  const staged = (await copy.run('status')).out.split('Changes staged for commit:\n')[1]
  // kept.log fits *.log but is in a save already, so its edit counts. keep.me is let in although
  // its folder is ruled out. In deep only the .KELM folder is left out, while other is skipped
  // whole, as it holds a .quarn of its own.
  expect(staged?.split('\n')).toEqual(['A .quarnignore', 'A deep/file.txt', 'M kept.log', 'A node_modules/keep.me'])
  // What can't be saved is named with its reason; what the rules leave out is not mentioned.
  for (const verb of [['status', '--scan'], ['diff']])
    expect(await copy.records('fileUnsavable', ...verb)).toEqual([
      { path: 'link', why: 'link' },
      { path: 'other', why: 'project' },
    ])
})

test('a file that the rules let in from now on is new, also in a folder that looks as before', async () => {
  const copy = await newProject()
  await copy.save('one', { '.quarnignore': '*.log\n', 'docs/a.txt': 'a', 'docs/b.log': 'b' })
  // Long enough after the save for the folder to be known by its looks.
  await wait(50)
  await copy.run('stage', '.', '--scan')
  // Only the rules change here and nothing inside docs does. If the folder were skipped because it
  // looks unchanged, docs/b.log would be missed.
  copy.write({ '.quarnignore': '' })
  const changes = await copy.records('fileDiff', 'diff')
  expect(changes.map(({ path }) => path)).toEqual(['.quarnignore', 'docs/b.log'])
})

test('a change is seen although size and second stay the same', async () => {
  const copy = await newProject()
  // One character replaces another right after the save, so the size is equal and the time may be
  // too. Several turns make it likelier that both writes fall into the same moment.
  for (let turn = 0; turn < 5; turn++) {
    await copy.save(`${turn}`, { 'a.txt': `${turn}` })
    copy.write({ 'a.txt': 'x' })
    expect(await copy.records('fileDiff', 'diff')).toHaveLength(1)
  }
  // The comparison has read the file; the save must still get its content.
  await copy.save('last')
  // Turns 0 to 4 made saves 1 to 5, so the last save is number 6, and it must hold the x.
  await copy.run('file', 'write', '--path', 'a.txt', '--revision', '6', '--output', join(copy.root, 'out'))
  expect(copy.read('out')).toBe('x')
})

test('a copy gone back to an older save commits only once it has moved forward, with its edits', async () => {
  const copy = await newProject()
  await copy.save('one', { 'a.txt': '1', 'b.txt': '1' })
  await copy.save('two', { 'a.txt': '2' })
  copy.write({ 'new.txt': 'not in any save' })
  expect((await copy.run('sync', '1', '--reset')).status).toBe(0)
  // Going back with --reset restores a.txt to its first content, but new.txt is in no save and
  // must survive.
  expect([copy.read('a.txt'), copy.names()]).toEqual(['1', ['a.txt', 'b.txt', 'new.txt']])
  copy.write({ 'b.txt': 'edited' })
  await copy.run('stage', '.')
  // The copy stands on save 1 while the branch has reached 2, so a commit from here is refused.
  expect((await copy.run('commit', 'no')).out).toContain('Branch has been advanced by another instance')
  // Moving forward is refused too as long as something is staged, hence the unstage before the
  // next try.
  expect((await copy.run('sync', '--forward-changes')).out).toContain('staged state')
  await copy.run('unstage', '.')
  expect((await copy.run('sync', '--forward-changes')).out).toContain('Synchronizing to revision 2')
  // Save 2 changed a.txt alone, so a.txt is brought forward and the edit of b.txt has nothing to
  // clash with.
  expect([copy.read('a.txt'), copy.read('b.txt')]).toEqual(['2', 'edited'])
  expect(await copy.save('three')).toMatch(/^\w{64}$/)
})

test('a file that is never shared is no edit of one that others saved under its name', async () => {
  const copy = await newProject()
  await copy.save('one', { 'a.txt': '1' })
  await copy.save('two', { 'keys.log': 'theirs' })
  await copy.run('sync', '1', '--reset')
  copy.write({ '.quarnignore': '*.log\n', 'keys.log': 'a secret of mine' })
  // The rules hide keys.log from diff, but save 2 has a file of that name, and bringing it would
  // write over the local one. The move has to stop even though the file would not be reported as a
  // change.
  expect((await copy.run('sync', '--forward-changes')).out).toContain('File has local changes: keys.log')
  expect([copy.read('keys.log'), (await copy.run('diff')).out]).toEqual(['a secret of mine', 'add .quarnignore'])
})

/**
 * Each row holds the words of a command and a part of the refusal that it must print.
 */
const REFUSED: [string[], string][] = [
  [['stage', '/etc/passwd'], 'is not a path of this project'],
  [['stage', '../other'], 'is not a path of this project'],
  [['link', 'add', '../other', '0'.repeat(32), '/'], 'is not a path of this project'],
  [['branch', 'create', '--bad'], 'kelm does not know --bad'],
  [['clone', 'velloran://there\\@here/project', 'copy'], 'is no address of a vault'],
  [['branch', 'switch', 'nowhere'], 'Invalid branch nowhere'],
  [['commit', 'nothing'], 'Nothing staged: nothing to commit'],
  [['file', 'write', '--path', 'none', '--revision', '1', '--output', 'x'], 'file not found in that save'],
  [['history', '1', '--revision', 'abcdef12'], 'Address not found: abcdef12'],
  [['revert', '1'], 'kelm has no verb "revert"'],
]

test('what cannot be done is refused in one line, and nothing changes', async () => {
  const copy = await newProject()
  await copy.save('one', { 'a.txt': 'a' })
  const before = (await copy.run('status')).out
  for (const [args, words] of REFUSED) {
    const { status, out } = await copy.run(...args)
    // The arguments stand on both sides of the comparison so that a failing row shows which
    // command it was.
    expect([args, status === 0, out.split('\n').at(-1)]).toEqual([args, false, expect.stringMatching(/^\[Error\] /)])
    expect(out).toContain(words)
  }
  // The status is compared once after the whole table, so a refused command that staged something
  // or moved the copy would show here.
  expect((await copy.run('status')).out).toBe(before)
})

test('a folder without a repository is refused, and one with a repository gets no second', async () => {
  expect((await engineCopy().run('status')).status).not.toBe(0)
  expect((await (await newProject()).run('repository', 'create', 'velloran://127.0.0.1:9/b')).out).toContain(
    'already exists',
  )
})

test('a run that only reads does not wait for one that writes', async () => {
  const copy = await newProject()
  await copy.save('one', { 'a.txt': 'a' })
  copy.write({ 'b.txt': 'b' })
  const writer = openStore(join(copy.root, '.quarn/store.db'))
  // This takes SQLite's write lock at once, without writing anything, and holds it until the store
  // is closed. Both commands below have to finish in the meantime.
  writer.database.exec('begin immediate')
  expect(await copy.records('fileDiff', 'diff')).toMatchObject([{ path: 'b.txt' }])
  expect((await copy.run('status')).status).toBe(0)
  closeStore(writer)
})

test('runs that overlap wait for each other, and readers wait for none', async () => {
  const copy = await newProject()
  await copy.save('one', { 'a.txt': 'a' })
  const names = ['1', '2', '3', '4', '5', '6']
  copy.write(Object.fromEntries(names.map(name => [name, name])))
  // Each in a process of its own.
  const own = (...args: string[]) => kelm(copy.root, args, { env: {} })
  // Twelve processes start together: six stage a file each and six only read. None may fail
  // because another holds the store.
  const ended = await Promise.all(names.flatMap(name => [own('stage', name), own('status')]))
  expect(ended.map(({ status }) => status)).toEqual(ended.map(() => 0))
  expect((await copy.run('status')).out).toContain(`staged for commit:\n${names.map(name => `A ${name}`).join('\n')}`)
  // The first commit to get its turn takes all six staged files. The other five then find nothing
  // staged and fail, so exactly one succeeds.
  const saves = await Promise.all(names.map(name => own('commit', name)))
  expect(saves.filter(({ status }) => status === 0)).toHaveLength(1)
})

test('names of any kind are saved, and none can pass for another line of the output', async () => {
  const copy = await newProject()
  // These names tend to be mistaken for something else: a flag, a pattern, a number, a property
  // that plain objects have, or, with its line break, a line of the status itself.
  const names = [
    '-dash',
    ' blank at both ends ',
    'end\r',
    'a*[b]?',
    '12',
    'constructor',
    'over\nPending merge, incoming',
  ]
  copy.write(Object.fromEntries(names.map(name => [name, name])))
  const list = join(tempFolder('list'), 'targets')
  // The list has one name to a line, so the name with a line break can't be in it, and six of the
  // seven are staged. The one that ends in a carriage return must keep it.
  writeFileSync(list, names.slice(0, -1).join('\n'))
  expect((await copy.run('stage', '--scan', '--targets', list)).out).toContain('6 files (0 modified, 6 added')
  await copy.run('stage', '.', '--scan')
  // The line break is printed as a space, so the name stays on the line of its own file.
  expect((await copy.run('status')).out.split('\n')).toContain('A over Pending merge, incoming')
  await copy.run('commit', 'all')
  expect(await copy.records('fileDiff', 'diff')).toEqual([])
  await copy.run('sync', '1', '--reset')
  // After a reset to the save, the folder must list the names exactly as they were written.
  expect(copy.names()).toEqual(names.sort())
})

test('a file whose name is no text stays out, and does not keep its folder out', async () => {
  const copy = await newProject()
  copy.write({ 'old/a.txt': 'a' })
  // The byte 0xff can't occur in UTF-8, so this name has no faithful form as a string and the path
  // has to be built from bytes.
  const odd = Buffer.concat([Buffer.from(join(copy.root, 'old/')), Buffer.from([0x66, 0xff])])
  writeFileSync(odd, 'x')
  // The last two bytes are put on once more, which gives a folder of a different name with the
  // same trouble.
  mkdirSync(Buffer.concat([odd, odd.subarray(-2)]))
  const list = join(tempFolder('list'), 'targets')
  writeFileSync(list, 'old')
  const { out } = await copy.run('stage', '--scan', '--targets', list)
  // Each byte that can't be read is shown as U+FFFD. The lines are sorted since their order
  // doesn't matter here, and old/a.txt is still counted.
  expect(out.split('\n').sort()).toEqual([
    '1 files (0 modified, 1 added, 0 deleted, 0 moved)',
    'left out, since no save can hold its name: old/f\uFFFD',
    'left out, since no save can hold its name: old/f\uFFFDf\uFFFD',
  ])
})

test('a large file that is written to all the time is saved as it was at one moment', async () => {
  const copy = await newProject()
  copy.write({ 'large.bin': 'x'.repeat(12_000_000) })
  const file = openSync(join(copy.root, 'large.bin'), 'r+')
  // About every millisecond the beginning is overwritten in place, so the size stays the same
  // while the content changes. Twelve million characters make it likely that writes fall into the
  // time of reading.
  const writing = setInterval(() => writeSync(file, String(Math.random()), 0), 1)
  try {
    expect((await copy.run('stage', '.', '--scan')).out).toContain('1 files (0 modified, 1 added')
    expect((await copy.run('commit', 'one')).status).toBe(0)
  } finally {
    // The timer has to stop before the file is closed, or it would write to a closed descriptor,
    // and both must happen when a check fails too.
    clearInterval(writing)
    closeSync(file)
  }
})

test.runIf(canBeOthers)('people of one group save in one folder, and no reader locks them out', () => {
  const folder = tempFolder('shared')
  // The other users have to pass through the parent folder to reach the shared one.
  chmodSync(dirname(folder), 0o755)
  chmodSync(folder, 0o777)
  const saved = (uid: number, gid: number) => {
    const run = (...args: string[]) => {
      // With umask 002 new files stay writable for the group. The word sh after the script fills
      // $0, so that "$@" begins with the path of node.
      const words = ['-c', 'umask 002; exec "$@"', 'sh', process.execPath, KELM, '--offline', ...args]
      return spawnSync('sh', words, { cwd: folder, uid, gid, encoding: 'utf8' }).stdout
    }
    // For those who come after the first, the repository exists already; what this run prints is
    // not looked at.
    run('repository', 'create', 'velloran://127.0.0.1:9/shared')
    chmodSync(join(folder, '.quarn'), 0o777)
    writeFileSync(join(folder, 'a.txt'), String(uid))
    run('stage', '.', '--scan')
    // This gives the number of the new save, or undefined if the commit made none.
    return /^Revision : (\d)$/m.exec(run('commit', 'one'))?.[1]
  }
  const [ann, ben, guest] = [
    [4001, 4000],
    [4002, 4000],
    [4003, 4003],
  ] as const
  // Ann and Ben share group 4000 and make saves 1 and 2. The guest is in another group and gets
  // none, and Ann's next save being 3 shows that the guest's runs left nothing that shuts her out.
  expect([ann, ben, guest, ann].map(([uid, gid]) => saved(uid, gid))).toEqual(['1', '2', undefined, '3'])
})

test('damaged content is never written over a file, and a damaged history is said to be one', async () => {
  const copy = await newProject()
  await copy.save('one', { 'a.txt': 'first' })
  await copy.save('two', { 'a.txt': 'second' })
  const file = join(copy.root, '.quarn/store.db')
  const store = openStore(file)
  // The new bytes have the same length but no longer fit the hash under which they are kept.
  store.database.prepare('update piece set bytes = ? where bytes = ?').run(Buffer.from('furst'), Buffer.from('first'))
  closeStore(store)
  expect((await copy.run('sync', '1')).out).toContain('is damaged on this disk')
  // The refused sync must not have begun to change the folder: a.txt is still as in save 2 and
  // nothing differs.
  expect([copy.read('a.txt'), await copy.records('fileDiff', 'diff')]).toEqual(['second', []])
  writeFileSync(file, 'no store at all')
  expect((await copy.run('status')).out).toContain('[Error] the history in the .quarn folder of this copy is damaged')
})

test('a folder’s list in which one bit is wrong is mended, as nobody else has it', async () => {
  const copy = await newProject()
  await copy.save('one', { 'd/plans.txt': 'the plans', 'd/notes.txt': 'notes' })
  const store = openStore(join(copy.root, '.quarn/store.db'))
  // The letters p and q differ in one bit, so this is a list with a single flipped bit in a file
  // name.
  const wrong = `update list set entries = replace(cast(entries as text), 'plans', 'qlans')`
  // If no row had been changed, the rest would pass without having tested the damage.
  expect(store.database.prepare(wrong).run().changes).toBeGreaterThan(0)
  closeStore(store)
  copy.write({ 'd/notes.txt': 'more notes' })
  // A process of its own has nothing in memory from before the damage and must read the list from
  // the store.
  expect((await kelm(copy.root, ['stage', 'd/notes.txt'], { env: {} })).status).toBe(0)
  await copy.save('two')
  // Just the edited file differs between the saves; plans.txt must appear neither as deleted nor
  // under the wrong name.
  expect(await copy.records('revisionDiffFile', 'revision', 'diff', '1', '--target', '2')).toMatchObject([
    { path: 'd/notes.txt', action: 'modify' },
  ])
})

test('an index that the disk has damaged is made anew', async () => {
  const copy = await newProject()
  await copy.save('one', { 'd/plans.txt': 'the plans', 'a.txt': 'a' })
  const file = join(copy.root, '.quarn/store.db')
  const store = openStore(file)
  // This moves what is in the write-ahead log into the main file and empties the log, so that the
  // bytes changed below are the ones read later.
  store.database.pragma('wal_checkpoint(truncate)')
  // SQLite gives such a name to the index it makes itself for a unique or primary key, here that
  // of the table list.
  const page = store.database.prepare("select rootpage from sqlite_schema where name = 'sqlite_autoindex_list_1'")
  // Pages count from 1 and are 8192 bytes long here, so page 3 would begin at byte 16384.
  const start = ((page.pluck().get() as number) - 1) * 8192
  const last = store.database.prepare('select hash from list order by rowid desc').pluck().get() as string
  closeStore(store)
  const bytes = readFileSync(file)
  // Behind each hash stands the number of its row.
  bytes[bytes.indexOf(last, start) + last.length] = 99
  writeFileSync(file, bytes)
  copy.write({ 'd/plans.txt': 'other plans' })
  // The index now sends one hash to the wrong row, and staging must still find the list and see
  // one modified file.
  expect((await kelm(copy.root, ['stage', '.'], { env: {} })).out).toContain('1 files (1 modified')
  await copy.save('two')
})

test('of a run that was killed only what it wrote itself is taken back', async () => {
  const copy = await newProject()
  for (const text of ['1', '2']) await copy.save(text, { 'a.txt': text, 'b.txt': text })
  const store = openStore(join(copy.root, '.quarn/store.db'))
  // It was on its way from the second save to the first.
  for (const path of ['a.txt', 'b.txt'])
    store.database.prepare('insert into undo values (?, ?, 0, ?)').run(path, hashOf('2'), hashOf('1'))
  closeStore(store)
  // a.txt has the content that the killed run was putting there, so it goes back to 2. b.txt has
  // neither the old nor the new content, so somebody wrote it since and it must stay.
  copy.write({ 'a.txt': '1', 'b.txt': 'written since' })
  await copy.run('status')
  expect([copy.read('a.txt'), copy.read('b.txt')]).toEqual(['2', 'written since'])
})

test('a copy that is moved away while its files are replaced gets them back there, and leaves nothing in its old place', async () => {
  const project = await newProject()
  await project.save('one', { 'a.txt': '1' })
  await project.save('two', { 'a.txt': '2', 'd/b.txt': '2' })
  const away = `${project.root} away`
  // This is what both files hold before the replacement. a.txt is then to become 1, and d/b.txt,
  // having no new hash, is to go.
  const was = { hash: hashOf('2'), executable: false }
  const files = [
    { path: 'a.txt', hash: hashOf('1'), size: 1, was },
    { path: 'd/b.txt', hash: undefined, size: 0, was },
  ]
  const copy = openCopy(project.root)
  // Called by replaceFiles during its work, this takes the whole folder away under it and then
  // fails, so both the replacement and its undoing meet a path that is gone.
  const moveAway = () => {
    renameSync(project.root, away)
    throw new Error('gone')
  }
  expect(() => replaceFiles(copy, files, moveAway)).toThrow('gone')
  closeCopy(copy)
  // Putting files back by their old path would have created the folder again.
  expect(existsSync(project.root)).toBe(false)
  renameSync(away, project.root)
  // Once the folder is back in its place, the files must be whole by the end of the next command.
  await project.run('status')
  expect([project.read('a.txt'), project.read('d/b.txt')]).toEqual(['2', '2'])
})

test('a project in a folder of this one is left alone, whatever this one’s saves hold there', async () => {
  const copy = await newProject()
  await copy.save('one', { 'lib/a.txt': 'a', 'b.txt': '1' })
  await copy.save('two', { 'lib/a.txt': 'a2', 'b.txt': '2' })
  // The id file makes lib a project of its own, although saves 1 and 2 both hold lib/a.txt.
  copy.write({ 'lib/.quarn/id': 'its own', 'lib/a.txt': 'a' })
  await copy.save('lib is a project of its own', { 'b.txt': '3' })
  expect((await copy.run('sync', '1', '--reset')).status).toBe(0)
  expect([copy.read('b.txt'), copy.read('lib/a.txt')]).toEqual(['1', 'a'])
  copy.write({ 'lib/a.txt': 'edited there' })
  // The file now fits neither save, so a plain sync refuses to touch it, and a reset of that one
  // path is refused because of the project.
  expect((await copy.run('sync', '2')).out).toContain('File has local changes: lib/a.txt')
  expect((await copy.run('reset', 'lib/a.txt', '--revision', '2')).out).toContain('lib is a project of its own')
  // With --reset local edits would be given up, but this must stop at the border of lib: b.txt
  // moves to 3 and the edit inside stays.
  expect((await copy.run('sync', '3', '--reset')).status).toBe(0)
  expect([copy.read('b.txt'), copy.read('lib/a.txt')]).toEqual(['3', 'edited there'])
})

test('a project stays one of its own where its history was cleaned away, until this one has had it', async () => {
  const copy = await newProject()
  await copy.save('one', { 'ours/a.txt': 'a' })
  // This file marks a project as well, but ours was already part of a save when it came, so the
  // folder goes on belonging to this project. own has no such past and is left out below.
  await copy.save('two', { 'ours/.velloran.json': '{"name":"ours"}' })
  copy.write({ 'own/.velloran.json': '{"name":"diary"}', 'own/may/1.txt': 'today' })
  expect((await copy.run('stage', '.', '--scan')).out).toContain('left out, since it is a project of its own: own')
  // The folder must still count as part of this project after a move, mark and all.
  renameSync(join(copy.root, 'ours'), join(copy.root, 'moved'))
  await copy.save('three')
  const saved = await copy.records(
    'fileInfo',
    'file',
    'info',
    ...['own/may/1.txt', 'moved/a.txt'].map(at => join(copy.root, at)),
  )
  // Both paths were asked for, and the one inside own is unknown to the save.
  expect(saved.map(({ path }) => path)).toEqual(['moved/a.txt'])
})

test.each(['a link', 'another project'])('what lies where %s begins now is not taken for deleted', async what => {
  const copy = await newProject()
  await copy.save('one', { 'big/a.psd': 'a', 'big/deep/b.psd': 'b', 'c.txt': '1' })
  if (what === 'a link') {
    renameSync(join(copy.root, 'big'), join(tempFolder('drive'), 'big'))
    symlinkSync(tempFolder('drive'), join(copy.root, 'big'))
  } else copy.write({ 'big/.quarn/id': 'its own', 'big/a.psd': null })
  // Staging is tried from the root, from the folder itself and from single files beneath it, since
  // each could come to the wrong belief that the saved files were deleted.
  for (const place of ['.', 'big', 'big/deep/b.psd', 'big/a.psd'])
    expect((await copy.run('stage', place)).out, place).toContain(' 0 deleted')
  // Save two must go on holding the files under big, so c.txt is the one path that differs from
  // save 1.
  const [one, two] = ['1', await copy.save('two', { 'c.txt': '2' })]
  const changes = await copy.records('revisionDiffFile', 'revision', 'diff', one, '--target', two)
  expect(changes.map(({ path }) => path)).toEqual(['c.txt'])
})

test('the changes of a file are those since its old place, and tell that it became a program', async () => {
  const copy = await newProject()
  const one = await copy.save('one', { 'old.sh': '1\n2\n' })
  await copy.save('two', { 'old.sh': null, 'new.sh': '1\n2\n' })
  copy.write({ 'new.sh': '1\n3\n', empty: '' })
  chmodSync(join(copy.root, 'new.sh'), 0o755)
  // In save one the file was still called old.sh, so the comparison has to follow it there and
  // tell the move, the new mode and the changed second line together.
  expect((await copy.run('diff', 'new.sh', '--source', one)).out.split('\n')).toEqual([
    ...['move from old.sh', 'move to new.sh', 'old mode 100644', 'new mode 100755'],
    ...['--- old.sh', '+++ new.sh', '@@ -1,2 +1,2 @@', ' 1', '-2', '+3'],
  ])
  // A new file without content has its two header lines and no block of changes.
  expect((await copy.run('diff', 'empty')).out).toBe('--- /dev/null\n+++ empty')
})

test('a file too large to be compared line by line is said to differ', async () => {
  const copy = await newProject()
  // Two million lines on each side are beyond what is compared line by line, while small.txt shows
  // that others still are.
  await copy.save('one', { 'large.txt': 'line\n'.repeat(2_000_000), 'small.txt': 'a\nb\n' })
  copy.write({ 'large.txt': 'other\n'.repeat(2_000_000), 'small.txt': 'a\nc\n' })
  expect((await copy.run('diff', 'large.txt')).out).toBe('Binary files large.txt and large.txt differ')
  expect((await copy.run('diff', 'small.txt', '-U', '0')).out).toBe(
    '--- small.txt\n+++ small.txt\n@@ -2,1 +2,1 @@\n-b\n+c',
  )
})

test('an erased file goes from its older places too, and a file that moved on stays', async () => {
  const copy = await newProject()
  await copy.save('one', { 'old.txt': 'the secret', 'here.txt': 'moves on' })
  // Both files move in the second save: old.txt to new.txt and here.txt to there.txt.
  await copy.save('two', { 'old.txt': null, 'new.txt': 'the secret', 'here.txt': null, 'there.txt': 'moves on' })
  // Erasing new.txt has to reach the same file under its old name in save 1. here.txt is no file's
  // place any more, so asking for it must not erase the one that went on to there.txt.
  for (const path of ['new.txt', 'here.txt']) {
    await copy.run('--json', 'file', 'obliterate', '--path', join(copy.root, path))
  }
  const write = (path: string) =>
    copy.run('file', 'write', '--path', path, '--revision', '1', '--output', join(copy.root, 'out'))
  expect((await write('old.txt')).out).toContain('erased from the history')
  // The first content of here.txt can still be written out, and new.txt is gone from the folder as
  // well.
  expect([(await write('here.txt')).status, copy.names()]).toEqual([0, ['out', 'there.txt']])
})

test('what somebody writes into a file that just came, while others still come, stays a change', async () => {
  const { root, save, records } = await newProject()
  const one = await save('one', { 'a.txt': 'one', 'b.txt': 'one' })
  await save('two', { 'a.txt': 'two', 'b.txt': 'two' })
  const copy = openCopy(root)
  let edited = ''
  moveCopy(copy, positionOf(copy).branch, needSave(copy.store, one), 'stop', ({ path, files }) => {
    // The edit is made while the count stands at one at most, so one of the two files is still to
    // come.
    if (files > 1) return
    writeFileSync(join(root, (edited = path)), 'own')
    // The pause sets the edit apart in time from the end of the move. Noting the looks of the
    // files only at the end could take the edit for what the move brought.
    sleepSync(50)
  })
  closeCopy(copy)
  // Which file came first is left open; the edited one must be listed as modified.
  expect(await records('fileDiff', 'diff')).toMatchObject([{ path: edited, action: 'modify' }])
})

test('what a program goes on writing into a file that is just replaced, or taken away, stops the move', async () => {
  const copy = await newProject()
  const [kept, gone] = ['b.txt', 'gone/d.txt']
  const first = await copy.save('1', { 'a.txt': 'a', [kept]: 'b', [gone]: 'd' })
  const second = await copy.save('2', { 'a.txt': 'a2', [kept]: 'b2', [gone]: null })
  // Back on the first save, all three files are there again, and the move to the second replaces
  // two and deletes one.
  await copy.run('sync', first)
  const open = openCopy(copy.root)
  try {
    // The files are opened before the move, as by a program that is running. Such a descriptor
    // goes on writing to the old file even after its name leads to another one or is gone.
    const written = [kept, gone].map(path => openSync(join(copy.root, path), 'a'))
    const move = () =>
      moveCopy(open, positionOf(open).branch, needSave(open.store, second), 'stop', ({ files, all }) => {
        // The writes come with the report in which the count has reached the total, so they hit
        // files that were already replaced or taken away.
        if (files === all.files) for (const file of written) writeSync(file, ' and more')
      })
    expect(move).toThrow('Local modifications')
    for (const file of written) closeSync(file)
  } finally {
    closeCopy(open)
  }
  // The move is undone as a whole: a.txt is back to its first content, and the other two are the
  // old files with the text that was added to them.
  expect(['a.txt', kept, gone].map(copy.read)).toEqual(['a', 'b and more', 'd and more'])
})
