import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { duringFlush } from '../../../../test/support/meanwhile.ts'
import { become, newPerson } from '../../../../test/support/person.ts'
import { clashingCopy, RESIDENT_ENGINE, type RealCopy, realCopy } from '../../../../test/support/real-copy.ts'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { onTreeChanged } from '../../engine/tree-changes.ts'
import { diffBlocks } from '../../read-verbs.ts'
import { swapSuperposition } from '../clashes/beside/swap.ts'
import { ignorePath } from '../moves/ignore-path.ts'
import { saveNow } from './asked-saves.ts'
import { saveChangesWhileAway } from './automatic-saves.ts'
import { putBackWhole, restorePartialBackups, takeAway } from './commit/files-in-part.ts'
import { neverShareVerdict } from './commit/never-share-verdict.ts'
import { stagePick } from './commit/stage-blocks.ts'
import { readPick, stagePaths } from './commit/staging-list.ts'
import { commitPaths } from './commit-paths.ts'

vi.mock('../../../base/flush-to-disk.ts', { spy: true })

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

const KEY = '-----BEGIN PRIVATE KEY-----\n'
const LINES = Array.from({ length: 20 }, (_, index) => `line ${index + 1}\n`)
const WHOLE = LINES.with(1, 'two\n').with(9, 'ten\n').with(18, 'nineteen\n').join('')

const onDisk = (copy: RealCopy, path: string) => readFileSync(join(copy.root, path), 'utf8')

/** A copy with one text changed in three places, two of which are staged. */
async function stagedInPart(name: string, path = 'text.md') {
  const copy = realCopy(ann, name)
  copy.save('first', { [path]: LINES.join(''), 'other.md': 'o' })
  copy.write({ [path]: WHOLE, 'other.md': 'changed' })
  const listing = await diffBlocks(copy.root, [path.toUpperCase()])
  const ids = listing.files[0]?.blocks.map(block => block.id) ?? []
  const staged = await stagePick(copy.root, { [path]: ids.slice(0, 2) })
  return { copy, ids, staged }
}

test('a save of named files takes these alone and says what it made', async () => {
  const copy = realCopy(ann, 'named')
  copy.write({ 'src/a.md': 'a', 'src/b.md': 'b', 'c.md': 'c' })
  expect(await commitPaths(copy.root, ['SRC', 'x.md'])).toMatchObject({
    ok: false,
    code: 'not_changed',
    unknown: ['x.md'],
  })
  expect(await commitPaths(copy.root, ['SRC/*.md'], 'mine')).toMatchObject({
    ok: true,
    saved: true,
    staged: 2,
    number: 1,
  })
  expect(['src/a.md', 'src/b.md', 'c.md'].map(copy.saved)).toEqual(['a', 'b', null])
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: true, number: 2 })
  expect(await saveNow(copy.root)).toEqual({ ok: true, saved: false })
})

test('a deleted file that is saved by name takes nothing of the folder at its place along', async () => {
  const copy = realCopy(ann, 'replaced')
  copy.save('first', { a: 'a', b: 'b', 'moved.md': 'a long enough text to be known again\n' })
  copy.write({ a: null, 'moved.md': null, 'now.md': 'a long enough text to be known again\n' })
  copy.write({ 'a/diary': 'd', 'a/in/diary': 'd', 'a/plan': 'p', 'moved.md/diary': 'd' })
  await stagePaths(copy.root, ['a', 'a/plan', 'now.md'])
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: true })
  expect(['a', 'a/plan', 'a/diary', 'a/in/diary', 'now.md', 'moved.md/diary', 'b'].map(copy.saved)).toEqual([
    null,
    'p',
    null,
    null,
    'a long enough text to be known again\n',
    null,
    'b',
  ])
})

test('who looks at a project hears of a save that Velloran makes by itself', async () => {
  const copy = realCopy(ann, 'by-itself')
  copy.write({ 'a.md': 'a' })
  const told = vi.fn()
  const off = onTreeChanged(told)
  await saveChangesWhileAway(copy.root)
  expect(copy.saved('a.md')).toBe('a')
  await expect.poll(() => told).toHaveBeenCalledWith(copy.root, 'folder')
  off()
  // That the project is called otherwise alone makes none.
  copy.write({ '.velloran.json': '{"name":"Plans"}' })
  await saveChangesWhileAway(copy.root)
  expect(copy.saved('.velloran.json')).toBe(null)
})

test('what somebody left out of their save is in none that Velloran makes while they are away, until they save it', async () => {
  const copy = realCopy(ann, 'private')
  copy.write({ 'a.md': 'a', 'diary.md': 'mine', '.quarnignore': 'dist/\n' })
  await stagePaths(copy.root, ['a.md'])
  expect(await saveNow(copy.root)).toMatchObject({ saved: true })
  copy.write({ 'b.md': 'b', 'diary.md': 'mine, too' })
  await saveChangesWhileAway(copy.root)
  // Nobody chose whether the never-share list goes along.
  expect(['a.md', 'b.md', 'diary.md', '.quarnignore'].map(copy.saved)).toEqual(['a', 'b', null, 'dist/\n'])
  expect(await commitPaths(copy.root, ['diary.md'])).toMatchObject({ saved: true })
  copy.write({ 'diary.md': 'for all' })
  await saveChangesWhileAway(copy.root)
  expect(copy.saved('diary.md')).toBe('for all')
})

test('ticked files are saved whole and alone, whatever a terminal chose and a killed save left staged', async () => {
  const { copy } = await stagedInPart('ticked')
  copy.write({ 'diary.md': 'mine' })
  copy.kelm('stage', 'diary.md')
  expect(await commitPaths(copy.root, [], 'ticked', { ticked: ['text.md', 'gone.md'] })).toMatchObject({ saved: true })
  await saveChangesWhileAway(copy.root)
  expect(['text.md', 'other.md', 'diary.md'].map(copy.saved)).toEqual([WHOLE, 'o', null])
  expect(readPick(copy.root)).toEqual([])
})

test("a changed never-share list can be saved by its name, though it is nobody's change otherwise", async () => {
  const copy = realCopy(ann, 'rules')
  copy.write({ '.quarnignore': 'dist/\n', 'a.md': 'a' })
  expect(await commitPaths(copy.root, ['.'])).toMatchObject({ saved: true, staged: 1 })
  expect(await commitPaths(copy.root, ['.quarnignore'])).toMatchObject({ saved: true })
  expect(copy.saved('.quarnignore')).toBe('dist/\n')
})

test('what is shared no more is in no later save, and stays on this disk', async () => {
  const copy = realCopy(ann, 'left out')
  copy.save('first', { 'out/a b.md': 'a', 'c.md': 'c' })
  expect(await ignorePath(copy.root, 'out')).toMatchObject({ saved: true, left: ['out/a b.md'] })
  expect([copy.saved('out/a b.md'), copy.saved('c.md'), onDisk(copy, 'out/a b.md')]).toEqual([null, 'c', 'a'])
  expect(await saveNow(copy.root)).toMatchObject({ saved: false })
})

test('a file is shared on that only its letter case tells from one that is to be shared no more', async () => {
  const copy = realCopy(ann, 'alike')
  copy.save('first', { 'src/makefile': 'a', 'src/Makefile': 'b', BUILD: 'c', 'build/d.md': 'd' })
  const error = expect.stringContaining('no rule tells src/makefile from src/Makefile')
  expect(await ignorePath(copy.root, 'src/makefile')).toEqual({ ok: false, error })
  expect(await ignorePath(copy.root, 'build')).toMatchObject({ saved: true, left: ['build/d.md'] })
})

test('nothing is said to be shared no more without a rule that keeps it out', async () => {
  const copy = realCopy(ann, 'no rule')
  copy.save('first', { 'trail ': 'a', 'two\nlines': 'b', 'c.md': 'c', '.quarnignore': 'dist/\n' })
  expect(await ignorePath(copy.root, 'trail ')).toMatchObject({ ok: false, error: expect.stringContaining('no rule') })
  expect(await ignorePath(copy.root, 'two\nlines')).toMatchObject({ ok: false })

  mkdirSync(join(copy.root, '.quarn', `.quarnignore.${process.pid}.tmp`))
  const error = expect.stringMatching(/^c\.md is shared as before, as \.quarnignore could not be written: /)
  expect(await ignorePath(copy.root, 'c.md')).toEqual({ ok: false, error })
  expect(copy.saved('c.md')).toBe('c')
})

test('a file that a program writes all the time is not said to be shared no more', async () => {
  const copy = realCopy(ann, 'log')
  copy.save('first', { 'app.log': 'one' })
  const program = setInterval(() => copy.write({ 'app.log': 'two' }), 1)
  const error = expect.stringContaining('a program wrote to app.log meanwhile')
  expect(await ignorePath(copy.root, 'app.log').finally(() => clearInterval(program))).toMatchObject({
    ok: false,
    error,
  })
  expect(copy.saved('app.log')).toBe('one')
})

test('a text that a program went on with while it left what is shared is in no later save either', async () => {
  const copy = realCopy(ann, 'written on')
  copy.save('first', { 'app.log': 'one', '.quarnignore': '/app.log\n' })
  takeAway(copy.root, ['app.log'])
  copy.write({ 'app.log': 'two', 'b.md': 'b' })
  putBackWhole(copy.root)
  expect(await saveNow(copy.root)).toMatchObject({ saved: true })
  const beside = 'app.log.before-partial-save'
  expect([onDisk(copy, 'app.log'), onDisk(copy, beside), copy.saved(beside)]).toEqual(['two', 'one', null])
})

test('what is written to a file while it comes back from a save that left it out stays', async () => {
  const copy = realCopy(ann, 'written last')
  copy.save('first', { 'app.log': 'one', '.quarnignore': '/app.log\n' })
  takeAway(copy.root, ['app.log'])
  duringFlush('velloran-partial', () => copy.write({ 'app.log': 'two' }))
  putBackWhole(copy.root)
  expect([onDisk(copy, 'app.log'), onDisk(copy, 'app.log.before-partial-save')]).toEqual(['two', 'one'])
})

test('a folder that is gone is saved by name only once the person agrees', async () => {
  const copy = realCopy(ann, 'emptied')
  copy.save('first', Object.fromEntries(Array.from({ length: 101 }, (_, at) => [`many/${at}.md`, `${at}`])))
  copy.write({ many: null })
  expect(await commitPaths(copy.root, ['many'])).toMatchObject({ ok: false, code: 'mass_delete' })
  expect(copy.saved('many/7.md')).toBe('7')
})

test('a moved file that is saved by name leaves its old place in the same save', async () => {
  const copy = realCopy(ann, 'moved')
  copy.save('first', { 'old.md': 'a text that moves' })
  copy.write({ 'old.md': null, 'new.md': 'a text that moves' })
  expect(await commitPaths(copy.root, ['new.md'])).toMatchObject({ saved: true, staged: 1 })
  expect(['old.md', 'new.md'].map(copy.saved)).toEqual([null, 'a text that moves'])
})

test('a private key that is asked for by name is held back, not called saved', async () => {
  const copy = realCopy(ann, 'key')
  copy.save('first', { 'a.md': 'a' })
  copy.write({ '-deploy.pem': KEY })
  expect(await commitPaths(copy.root, ['-deploy.pem'])).toEqual({
    ok: true,
    saved: false,
    staged: 1,
    heldBack: 'never shared, a private key: -deploy.pem',
  })
  expect(copy.kelm('status')).not.toContain('deploy.pem')
})

test('of a file staged in part only the chosen blocks are saved, and the folder keeps them all', async () => {
  const path = `${'отчёт'.repeat(20)}/at 9:30.md`
  const { copy, staged } = await stagedInPart('part', path)
  expect(staged).toMatchObject({ ok: true, staged: [{ path, blocks: 2 }], refused: [] })
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: true, staged: 1 })
  expect(copy.saved(path)).toBe(LINES.with(1, 'two\n').with(9, 'ten\n').join(''))
  expect(copy.saved('other.md')).toBe('o')
  expect(onDisk(copy, path)).toBe(WHOLE)
  expect(readPick(copy.root)).toEqual([])
})

test('a file staged in part is staged no more once it was saved by its name', async () => {
  const { copy } = await stagedInPart('named whole')
  expect(await commitPaths(copy.root, ['text.md'])).toMatchObject({ saved: true })
  expect(await saveNow(copy.root)).toMatchObject({ saved: true })
  expect(['text.md', 'other.md'].map(copy.saved)).toEqual([WHOLE, 'changed'])
})

test('a block that was edited since it was staged refuses the save', async () => {
  const { copy, ids } = await stagedInPart('stale')
  copy.write({ 'text.md': WHOLE.replace('ten', 'TEN') })
  const result = await saveNow(copy.root)
  expect(result.error).toBe(
    `text.md: its staged block ${ids[1]} changed since staged: list its blocks and stage them again`,
  )
  expect(onDisk(copy, 'text.md')).toContain('TEN')
})

test('files of odd names are saved, or said not to be', async () => {
  const copy = realCopy(ann, 'odd')
  copy.save('first', { constructor: '1', '[id].tsx': '1' })
  copy.write({ constructor: '2', '[id].tsx': '2', 'two\nlines.md': '2', 'lines.md': 'not asked for' })
  await stagePaths(copy.root, ['constructor', '[id].tsx'])
  expect(await saveNow(copy.root)).toMatchObject({ saved: true, staged: 2 })
  expect(await commitPaths(copy.root, ['two\nlines.md'])).toMatchObject({
    ok: false,
    error: expect.stringContaining("can't be saved by name"),
  })
  expect(copy.saved('lines.md')).toBeNull()
  expect(await saveNow(copy.root)).toMatchObject({ saved: true })
  expect(['constructor', '[id].tsx', 'two\nlines.md'].map(copy.saved)).toEqual(['2', '2', '2'])
})

test('text that is no UTF-8 is staged whole or not at all', async () => {
  const copy = realCopy(ann, 'latin')
  writeFileSync(join(copy.root, 'text.md'), Buffer.from('grüße\n', 'latin1'))
  expect((await diffBlocks(copy.root)).files).toMatchObject([{ path: 'text.md', binary: true }])
  expect((await stagePick(copy.root, { 'text.md': ['00000000'] })).refused).toMatchObject([{ path: 'text.md' }])
})

test('a save in part that was cut short is put back, unless the file was edited since', async () => {
  const copy = realCopy(ann, 'cut')
  const folder = join(copy.root, '.quarn/velloran-partial')
  mkdirSync(folder)
  for (const file of ['docs/a.md', 'docs/b.md']) {
    copy.write({ [file]: 'partial' })
    const backup = join(folder, encodeURIComponent(file))
    writeFileSync(backup, 'whole')
    writeFileSync(`${backup}.partial-sha256`, createHash('sha256').update('partial').digest('hex'))
  }
  copy.write({ 'docs/b.md': 'edited', 'docs/b.md.before-partial-save': 'older' })
  const said = vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(await restorePartialBackups(copy.root)).toEqual({ restored: ['docs/a.md'], kept: ['docs/b.md'] })
  expect(said.mock.lastCall?.[0]).toContain('docs/b.md changed since a save of part of it was cut short')
  const files = ['a.md', 'b.md', 'b.md.before-partial-save', 'b.md-2.before-partial-save']
  expect(files.map(file => onDisk(copy, `docs/${file}`))).toEqual(['whole', 'edited', 'older', 'whole'])
  expect(readdirSync(folder)).toEqual([])
  // The text from before is nobody's but theirs.
  const kept = 'docs/b.md-2.before-partial-save'
  expect(await saveNow(copy.root)).toMatchObject({ saved: true, heldOut: [{ path: kept }] })
  expect(['docs/b.md', kept].map(copy.saved)).toEqual(['edited', null])
  expect(await commitPaths(copy.root, [kept])).toMatchObject({ saved: true })
})

test('a link among the texts of saves in part takes nothing from elsewhere into the project', async () => {
  const { root } = realCopy(ann, 'sent')
  const elsewhere = tempFolder('elsewhere')
  writeFileSync(join(elsewhere, 'taxes.txt'), 'mine')
  symlinkSync(elsewhere, join(root, '.quarn/velloran-partial'))
  expect(await restorePartialBackups(root)).toEqual({ restored: [], kept: [] })
  expect(readdirSync(elsewhere)).toEqual(['taxes.txt'])
})

test('a link beside the text of a save in part that was cut short takes nothing from that', async () => {
  const copy = realCopy(ann, 'link beside')
  const folder = join(copy.root, '.quarn/velloran-partial')
  mkdirSync(folder)
  writeFileSync(join(folder, 'a.md'), 'whole')
  writeFileSync(join(folder, 'a.md.partial-sha256'), 'away')
  symlinkSync(tempFolder('elsewhere'), join(folder, 'b.md'))
  expect(await restorePartialBackups(copy.root)).toEqual({ restored: ['a.md'], kept: [] })
  expect(onDisk(copy, 'a.md')).toBe('whole')
})

test('a save of everything empties the staging list first', async () => {
  const copy = realCopy(ann, 'list')
  copy.save('first', { 'a/1.md': '1', 'a/2.md': '2', 'b.md': 'b' })
  copy.write({ 'a/1.md': 'one', 'a/2.md': 'two', 'b.md': 'bee' })
  expect(await stagePaths(copy.root, ['a', 'nothing'])).toEqual({ ok: true, staged: 2, unknown: ['nothing'] })
  expect(await saveNow(copy.root, '', { all: true })).toMatchObject({ saved: true })
  expect(copy.saved('b.md')).toBe('bee')
  expect(readPick(copy.root)).toEqual([])
})

test('a copy kept with edits is saved only when it is named by its own path', async () => {
  const copy = realCopy(ann, 'kept')
  const kept = [{ path: 'docs/a~kept.md', from: 'docs/a~bob.md', of: 'docs/a.md', at: 1 }]
  copy.write({
    'docs/a~kept.md': 'edits',
    'docs/b.md': 'b',
    '.quarn/velloran-swaps': JSON.stringify({ v: 1, paths: {}, kept }),
  })
  const heldOut = [{ path: 'docs/a~kept.md', why: 'a copy kept here with your edits, never sent on its own' }]
  expect(await commitPaths(copy.root, ['docs'])).toMatchObject({ saved: true, staged: 1, heldOut })
  await stagePaths(copy.root, ['docs/a~kept.md'])
  expect(await saveNow(copy.root)).toMatchObject({ ok: false, code: 'not_changed', heldOut })
  expect(await saveNow(copy.root, '', { all: true })).toMatchObject({ ok: true, heldOut })
  expect((await neverShareVerdict(copy.root, 'docs/a~kept.md')).words).toMatch(/^not shared by a save of every change/)
  expect(copy.saved('docs/a~kept.md')).toBe(null)
  expect(await commitPaths(copy.root, ['./docs/A~kept.md'])).toMatchObject({ saved: true, staged: 1 })
  expect(copy.saved('docs/a~kept.md')).toBe('edits')
})

test('a file that was deleted while another version was shown there is said to be left out', async () => {
  const copy = clashingCopy(ann, 'deleted')
  await swapSuperposition(copy.root, 'a.txt')
  copy.write({ 'a.txt': null })
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: false, heldOut: [{ path: 'a.txt' }] })
})
