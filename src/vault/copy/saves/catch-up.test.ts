/*
 * Runs saves and catch-ups against real copies that stand on an older save than their branch's
 * newest. Most tests start from copyGoneBack, then either drive the whole path through saveNow or
 * catchUp, or take it apart: keepRewound sets the folder's files aside, an engine sync moves the
 * copy on, and putBackRewound returns them. Taking it apart lets a test write into the folder, or
 * end the process, between two steps. The checks compare what the newest save holds with what lies
 * on disk, since the two may rightly differ.
 */
import { createHash } from 'node:crypto'
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { writeAt } from '../../../../test/support/folder-with.ts'
import { duringFlush } from '../../../../test/support/meanwhile.ts'
import { compileModule, runModule } from '../../../../test/support/module-process.ts'
import { become, newPerson } from '../../../../test/support/person.ts'
import { ASIDE, clashingCopy, RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { putBackUnplaced } from '../../publishing/subproject.ts'
import { readSuperposed } from '../clashes/beside/superposition-record.ts'
import { goneBack } from '../standing/gone-back.ts'
import { saveNow } from './asked-saves.ts'
import { catchUp } from './catch-up.ts'
import { restorePartialBackups } from './commit/files-in-part.ts'
import { keepRewound, putBackRewound, restoreRewound } from './commit/rewound-files.ts'

// With spy, the real flush still runs, but a test can step in at the moment it is called.
vi.mock('../../../base/flush-to-disk.ts', { spy: true })

const ann = newPerson('Ann')
become(ann)
// A vault that this build may ask, and that doesn't answer.
Object.assign(process.env, RESIDENT_ENGINE, { VELLORAN_VAULT_URL: 'velloran://127.0.0.1:9' })

/** The person was told what a save of everything takes back. */
const TOLD = { takesBack: true }
/**
 * The order matters: the tests compare arrays position by position, and null at a position means
 * that the file is absent there.
 */
const FILES = ['a.md', 'b.md', 'gone.md', 'added.md']

/** A copy that went back to its first save, with an edit since. */
function copyGoneBack(name: string, since: Record<string, string> = {}) {
  const copy = realCopy(ann, name)
  writeFileSync(join(copy.root, '.quarn/config.toml'), 'remote_url = "velloran://127.0.0.1:9"\n')
  const first = copy.save('first', { 'a.md': 'old', 'b.md': 'b', 'gone.md': 'g' })
  // Null deletes a file, so this save changes a.md, removes gone.md and adds added.md: one of each
  // kind of change to take back.
  copy.save('second', { 'a.md': 'new', 'gone.md': null, 'added.md': 'x', ...since })
  copy.kelm('sync', first, '--reset')
  // Written after the reset, so that it is the one unsaved edit on top of the first save.
  copy.write({ 'b.md': 'edited' })
  return copy
}

test('a copy gone back to an older save is saved as it is, over the newest save of its branch', async () => {
  const copy = copyGoneBack('back')
  // The three files are a.md, gone.md and added.md, which differ between the two saves. The
  // unsaved edit to b.md doesn't count.
  expect(await goneBack(copy.root)).toEqual({ on: 1, files: 3 })
  expect(await saveNow(copy.root, 'as it was', TOLD)).toMatchObject({ ok: true, saved: true, number: 3 })
  // The second save's work is undone: a.md is old again, gone.md is back, and added.md is gone
  // because the folder lacks it.
  expect(FILES.map(copy.saved)).toEqual(['old', 'edited', 'g', null])
  expect(readFileSync(join(copy.root, 'a.md'), 'utf8')).toBe('old')
})

test('a save after going back asks before it deletes very many files that came since', async () => {
  const copy = copyGoneBack(
    'many',
    Object.fromEntries(Array.from({ length: 101 }, (_, at) => [`many/${at}.md`, `${at}`])),
  )
  // 102 is the 101 files under many/ plus added.md. They count as deleted only once the copy has
  // moved to the newest save, and takesBack without yes doesn't allow that many.
  expect(await saveNow(copy.root, 'as it was', TOLD)).toMatchObject({ ok: false, code: 'mass_delete', deleting: 102 })
  expect(copy.text('b.md')).toBe('edited')
})

test('what is written while the copy moves to the newest save stays, with the text from before beside it', async () => {
  const copy = copyGoneBack('typed')
  const aside = await keepRewound(copy.root)
  copy.kelm('sync', '--forward-changes')
  // Making gone.md a folder takes the path that the kept file would return to.
  copy.write({ 'a.md': 'typed meanwhile', 'gone.md/now.txt': 'a folder' })
  await putBackRewound(copy.root, aside, true)
  expect(['a.md', 'a.md.before-catching-up'].map(copy.text)).toEqual(['typed meanwhile', 'old'])
  // What has no place any more is not thrown away.
  const { kept } = aside!.files.find(({ rel }) => rel === 'gone.md')!
  // The text stays in the folder that keepRewound made, under its kept name, so a person can still
  // get at it.
  expect(readFileSync(join(aside!.folder, kept!), 'utf8')).toBe('g')
})

test('where a process is killed while the copy moves to the newest save, the next one puts the files back', async () => {
  const copy = copyGoneBack('killed')
  // It was saving a part of this one.
  const whole = join(copy.root, '.quarn/velloran-partial/gone.md')
  mkdirSync(dirname(whole))
  writeFileSync(whole, 'g and more')
  // The hash is that of the part now in gone.md, which ties the whole text to the file as it
  // stands.
  writeFileSync(`${whole}.partial-sha256`, createHash('sha256').update('g').digest('hex'))
  const killed = compileModule(`
    import { keepRewound } from './src/vault/copy/saves/commit/rewound-files.ts'
    await keepRewound(process.argv[2])
    process.kill(process.pid, 'SIGKILL')
  `)
  // A process ended by a signal has no exit code, hence null. It died after keepRewound, so
  // nothing was put back.
  await expect(runModule(killed, [copy.root])).rejects.toThrow('ended with null')
  // The engine went on, and somebody wrote into the files that it left.
  copy.kelm('sync', '--forward-changes')
  copy.write({ 'added.md': 'x and more' })
  await restorePartialBackups(copy.root)
  expect(FILES.map(copy.text)).toEqual(['old', 'edited', 'g and more', 'x and more'])
  // Once, and not over what is written from now on.
  copy.write({ 'a.md': 'newer' })
  // The save runs restorePartialBackups again. If the first run had left its record behind, a.md
  // would be "old" here instead of "newer".
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: true, number: 3 })
  expect(FILES.map(copy.saved)).toEqual(['newer', 'edited', 'g and more', 'x and more'])
})

test('what a folder from somebody else tells of a killed process moves nothing out of it, and nothing of others in', async () => {
  const { root } = copyGoneBack('sent')
  const around = dirname(root)
  const noteOf = (tag: string) => join(root, `.quarn/velloran-tmp/${tag}-999999-1700000000000-a`)
  // The first entry would put a file beside the copy, the second would fetch own.txt from there:
  // four steps up from the note's folder is the copy's parent. The third is ordinary and must
  // still be restored, so refusing the whole record would fail too.
  const files = [
    { rel: '../login.sh', kept: 'bad.sh' },
    { rel: 'taken.txt', kept: '../../../../own.txt' },
    { rel: 'good.txt', kept: 'good' },
  ]
  writeAt(join(around, 'own.txt'), 'own')
  writeAt(join(root, 'bad/login.sh'), 'bad')
  writeAt(noteOf('unplaced'), JSON.stringify({ at: '../autostart', kept: 'bad' }))
  writeAt(join(noteOf('rewound'), 'bad.sh'), 'bad')
  writeAt(join(noteOf('rewound'), 'good'), 'good')
  symlinkSync(join(around, 'own.txt'), join(noteOf('rewound'), 'good-replaced'))
  writeAt(join(noteOf('rewound'), 'files.json'), JSON.stringify({ from: '', files }))
  const before = readdirSync(around)
  putBackUnplaced(root)
  await restoreRewound(root)
  // The listing shows both directions: a file put beside the copy would add a name, and own.txt
  // moved away would remove one.
  expect(readdirSync(around)).toEqual(before)
  expect(existsSync(join(root, 'taken.txt'))).toBe(false)
  expect(readFileSync(join(root, 'good.txt'), 'utf8')).toBe('good')
})

test('what a program writes just as the newest save takes the place of its file is put back, too', async () => {
  const copy = copyGoneBack('typed-last')
  const aside = await keepRewound(copy.root)
  // An open descriptor follows the file, not its path, so the later append reaches the old text
  // even after the sync has put another file at a.md.
  const opened = openSync(join(copy.root, 'a.md'), 'a')
  copy.kelm('sync', '--forward-changes')
  writeSync(opened, ' and more')
  closeSync(opened)
  await putBackRewound(copy.root, aside, true)
  expect(copy.text('a.md')).toBe('old and more')
})

test('what is typed while the files from before are put back stays, too', async () => {
  const copy = copyGoneBack('typed-later')
  const aside = await keepRewound(copy.root)
  copy.kelm('sync', '--forward-changes')
  duringFlush('rewound-', () => copy.write({ 'a.md': 'typed meanwhile' }))
  await putBackRewound(copy.root, aside, true)
  expect(['a.md', 'a.md.before-catching-up'].map(copy.text)).toEqual(['typed meanwhile', 'old'])
})

test('a save after going back leaves the clashes open that came since', async () => {
  const copy = clashingCopy(ann, 'clash')
  writeFileSync(join(copy.root, '.quarn/config.toml'), 'remote_url = "velloran://127.0.0.1:9"\n')
  copy.kelm('sync', '1', '--reset')
  copy.write({ 'new.txt': 'new' })
  expect(await saveNow(copy.root, 'as it was', TOLD)).toMatchObject({ ok: true, saved: true })
  // Going back put a.txt at its first text, but that must not pass for settling the clash: the
  // record stays, and so does the other version beside it.
  expect(Object.keys(readSuperposed(copy.root).paths)).toEqual(['a.txt'])
  expect([copy.text('a.txt'), copy.text(ASIDE)]).toEqual(['first\n', 'hers\n'])
})

test('catching up brings the newest save and keeps the edits made here', async () => {
  const copy = copyGoneBack('up')
  expect(await catchUp(copy.root)).toEqual({ ok: true, saved: true })
  // Unlike a save with takesBack, the newest save wins wherever the person changed nothing, and
  // only b.md is carried over.
  expect(FILES.map(copy.saved)).toEqual(['new', 'edited', null, 'x'])
  expect(await catchUp(copy.root)).toEqual({ ok: true, saved: false })
})
