import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { clashingCopy, RESIDENT_ENGINE, type RealCopy, realCopy } from '../../../../test/support/real-copy.ts'
import { onTreeChanged } from '../../engine/tree-changes.ts'
import { swapSuperposition } from '../clashes/beside/swap.ts'
import { ignorePath } from '../moves/ignore-path.ts'
import { saveNow } from './asked-saves.ts'
import { saveChangesWhileAway } from './automatic-saves.ts'
import { neverShareVerdict } from './commit/never-share-verdict.ts'
import { readPick, stagePaths } from './commit/staging-list.ts'
import { commitPaths } from './commit-paths.ts'

vi.mock('../../../base/flush-to-disk.ts', { spy: true })

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

const KEY = '-----BEGIN PRIVATE KEY-----\n'

const onDisk = (copy: RealCopy, path: string) => readFileSync(join(copy.root, path), 'utf8')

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
