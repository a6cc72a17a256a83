/*
 * Runs the functions that read older saves against a real copy whose history `beforeAll` writes
 * once: comparing saves, reading files together, following moves, sizes, diffs and the project's
 * status. The tests share that copy and run in order, so what one leaves on disk is there for the
 * next, and two of them undo what they wrote. The expected values rest on the exact names and
 * bytes of the four saves, so a change to one save has to be followed through the tests below it.
 */
import { chmodSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, type RealCopy, realCopy } from '../../../../test/support/real-copy.ts'
import { fileAtRevision, fileDiff, projectStatus, versionDiff } from '../../read-verbs.ts'
import { diffCachePath, resetForTests as forgetDiffs } from '../diff-cache.ts'
import { rootFor } from '../file-in-copy.ts'
import { revisionBytes, revisionFileSizes } from '../save-sizes.ts'
import { fileHistoryPageQuiet, fileHistoryQuiet } from './file-history.ts'
import { fileInCurrentSave, fileSizeAt } from './file-in-save.ts'
import { readManyFiles } from './read-many-files.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE } })

let copy: RealCopy
let first = ''
let second = ''
let third = ''

beforeAll(() => {
  copy = realCopy(ann)
  first = copy.save('first', { 'a.txt': 'one\ntwo\n', 'docs/plan.txt': 'plan', '-odd.txt': 'odd', LICENSE: 'free' })
  // `null` removes a file. `docs/plan.txt` goes while `plan.txt` comes with the same bytes, which
  // the tests below expect to be seen as a move.
  second = copy.save('second', { 'a.txt': 'one\n2\n', 'docs/plan.txt': null, 'plan.txt': 'plan', 'new.txt': 'new!' })
  third = copy.save('third', { 'a.txt': null, '-odd.txt': 'odder' })
  copy.save('fourth', { ' blanks ': '' })
})

test('two saves are compared once and read from the cache afterwards, in pages', async () => {
  const diff = await versionDiff(copy.root, first, second)
  expect(diff).toEqual({
    ok: true,
    files: [
      { change: 'M', path: 'a.txt' },
      { change: 'A', path: 'new.txt' },
      { change: 'R', path: 'plan.txt', fromPath: 'docs/plan.txt', isSame: true },
    ],
    total: 3,
  })
  const file = diffCachePath(copy.root, first, second)
  // The name is changed in the cache file, so `kept.txt` can come back only when the answer is
  // read from there.
  writeFileSync(file, readFileSync(file, 'utf8').replace('new.txt', 'kept.txt'))
  forgetDiffs()
  expect(await versionDiff(copy.root, first, second, '', { offset: 1, limit: 1 })).toEqual({
    ok: true,
    files: [{ change: 'A', path: 'kept.txt' }],
    total: 3,
  })
  // What a power cut leaves of a file written just before.
  writeFileSync(file, '')
  forgetDiffs()
  // The empty file is not taken for an empty comparison: the saves are compared anew, and
  // `new.txt` is back.
  expect(await versionDiff(copy.root, first, second)).toEqual(diff)
  expect(await versionDiff(copy.root, first.toUpperCase(), second)).toEqual({ ok: false, error: 'bad version id' })
  // Well formed as an id, but no save of this copy has it, so the refusal differs from that for a
  // bad id.
  expect(await versionDiff(copy.root, first, 'f'.repeat(64))).toMatchObject({
    ok: false,
    error: expect.stringContaining('not on this machine'),
  })
})

test('files are read together as a save has them, and those that it lacks are left out', async () => {
  // `LICENSE` was last written in the first save yet is read at the second, as a save has its
  // unchanged files too. `docs/plan.txt` has moved away by then and the name with a line break was
  // never saved, and neither spoils the rest.
  const read = await readManyFiles(copy.root, second, ['a.txt', '-odd.txt', 'docs/plan.txt', 'no\nfile', 'LICENSE'])
  const texts = [...read].map(([path, { bytes }]) => [path, bytes.toString()])
  expect(Object.fromEntries(texts)).toEqual({ 'a.txt': 'one\n2\n', '-odd.txt': 'odd', LICENSE: 'free' })
})

test('a file is followed through its saves and its moves', async () => {
  expect((await fileHistoryPageQuiet(copy.root, ' blanks ')).entries).toHaveLength(1)
  const page = await fileHistoryPageQuiet(copy.root, 'plan.txt')
  expect(page.entries.map(({ version, change, fromPath }) => ({ version, change, fromPath }))).toEqual([
    { version: 2, change: 'R', fromPath: 'docs/plan.txt' },
    { version: 1, change: 'A', fromPath: undefined },
  ])
  const gone = await fileHistoryPageQuiet(copy.root, 'a.txt', { gone: true, limit: 2 })
  // Newest first, the two entries are saves 3 and 2. `next` is 2, and giving it as `before` leads
  // to save 1.
  expect(gone).toMatchObject({ entries: [{ change: 'D' }, { change: 'M' }], more: true, next: 2 })
  const rest = await fileHistoryPageQuiet(copy.root, 'a.txt', { gone: true, before: 2 })
  expect(rest.entries.map(entry => entry.version)).toEqual([1])
})

test('a history that cannot be read is not taken for a file never saved', async () => {
  copy.write({ 'fresh.txt': 'f' })
  expect(await fileHistoryQuiet(copy.root, 'fresh.txt')).toEqual([])
  rmSync(join(copy.root, 'fresh.txt'))
  const engine = process.env.VELLORAN_KELM_DIR
  // No engine is in this folder, so the reads fail; that must give an error or `unread`, not an
  // empty history or `absent`.
  process.env.VELLORAN_KELM_DIR = join(copy.root, 'none')
  try {
    await expect(fileHistoryQuiet(copy.root, 'plan.txt')).rejects.toThrow('binary')
    expect(await fileInCurrentSave(copy.root, 'plan.txt')).toBe('unread')
  } finally {
    process.env.VELLORAN_KELM_DIR = engine
  }
  expect(await fileInCurrentSave(copy.root, '-odd.txt')).toBe('held')
  expect(await fileInCurrentSave(copy.root, 'a.txt')).toBe('absent')
})

test('any file at any save, once from the engine and then from the cache', async () => {
  const old = await fileAtRevision(copy.root, 'a.txt', first)
  expect(old.ok && readFileSync(old.path, 'utf8')).toBe('one\ntwo\n')
  const place = old.ok ? old.path : ''
  expect(statSync(place).mode & 0o222).toBe(0)
  chmodSync(place, 0o600)
  writeFileSync(place, 'kept')
  // The first 16 characters of the id lead to the same path, as cache folders are named by that
  // much of it.
  const again = await fileAtRevision(copy.root, 'a.txt', first.slice(0, 16))
  expect(again).toEqual(old)
  expect(await fileAtRevision(copy.root, 'a.txt', third)).toEqual({ ok: false, error: 'not in that version' })
  expect(await fileAtRevision(copy.root, '../../x', first, copy.root)).toMatchObject({ ok: false })
  expect(await fileAtRevision(copy.root, 'docs/plan.txt', first)).toMatchObject({ ok: true })
  expect(await fileAtRevision(copy.root, 'docs', first)).toMatchObject({ ok: false })
  expect(await fileSizeAt(copy.root, '-odd.txt', first)).toEqual({ ok: true, size: 3 })
})

test('what a save added and touched', async () => {
  // 6 bytes of `a.txt`, 4 of the moved `plan.txt` and 4 of `new.txt`: a moved file counts in full
  // although its bytes are old.
  expect(await revisionBytes(copy.root, second)).toMatchObject({ ok: true, bytes: 6 + 4 + 4 })
  expect(await revisionBytes(copy.root, second)).toEqual({ ok: true, bytes: 14 })
  const sizes = await revisionFileSizes(copy.root, third)
  expect(sizes.ok && sizes.files.toSorted((a, b) => a.path.localeCompare(b.path))).toEqual([
    { path: '-odd.txt', size: 5, change: 'M' },
    { path: 'a.txt', size: 0, change: 'D' },
  ])
})

test('a file is compared between saves and with the disk', async () => {
  const between = await fileDiff(copy.root, 'plan.txt', second, third)
  expect(between.ok).toBe(true)
  const gone = await fileDiff(copy.root, 'a.txt', first, second)
  expect(gone.ok && gone.diff).toContain('-two')
  copy.write({ '-odd.txt': 'oddest\r\n' })
  const diff = await fileDiff(copy.root, '-odd.txt')
  expect(diff.ok && diff.diff).toContain('+oddest\r\n')
  // Put back as saved, or the project's status in the next test would list this file too.
  copy.write({ '-odd.txt': 'odder' })
})

test('the changes of a project leave out its housekeeping', async () => {
  copy.write({ 'plan.txt': null, 'plans/plan.txt': 'plan', 'sub/.velloran.json': '{}', 'extra.txt': 'x' })
  const status = await projectStatus(copy.root)
  // The file moved on disk is one row with its old name in `from`, not a deletion and an addition.
  expect(
    status.ok && status.files.map(({ rel, change, from }) => [rel, change, from].join(' ').trim()).toSorted(),
  ).toEqual(['extra.txt A', 'plans/plan.txt M plan.txt'])
  expect(await projectStatus('/nowhere')).toEqual({ ok: false, error: 'project not found' })
})

test.each([
  ['a.txt', false, 'a.txt'],
  ['project/new.txt', true, 'new.txt'],
  ['docs\\x.txt', false, 'docs/x.txt'],
  ['absent.txt', true, undefined],
  ['a/../../x', false, undefined],
  ['/etc/passwd', false, undefined],
])('%s (it must exist: %s) is the file %s of the copy', (name, mustExist, rel) => {
  // A path that leaves the copy has no place in it, and neither has a missing file when it must
  // exist.
  expect(rootFor(copy.root, name, mustExist)?.rel).toBe(rel)
})
