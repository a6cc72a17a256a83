import { chmodSync, existsSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import koffi from 'koffi'
import { expect, test, vi } from 'vitest'
import { duringFlush, whileTyping } from '../../../../test/support/meanwhile.ts'
import { become, newPerson } from '../../../../test/support/person.ts'
import { ASIDE, clashingCopy, RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { outgoing } from '../../history/outgoing.ts'
import { setViewRules } from '../../history/view-rules-file.ts'
import { changeProject } from '../../projects/projects-file.ts'
import { heldOutOfSaves } from '../clashes/beside/held-out-of-saves.ts'
import { readSuperposed } from '../clashes/beside/superposition-record.ts'
import { swapSuperposition } from '../clashes/beside/swap.ts'
import { textAtRevision } from '../files/file-at.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { type FileRestored, restoreFile } from './restore-file.ts'
import { restoreLastSaved } from './restore-last-saved.ts'

vi.mock('../../../base/flush-to-disk.ts', { spy: true })

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, VELLORAN_MIN_FREE_BYTES: '0' } })

test('one file goes back and is saved so; an unsaved edit of it is kept aside', async () => {
  const copy = realCopy(ann)
  const first = copy.save('first', { '-a.txt': 'a1', 'b.txt': 'b1', '.quarnignore': 'build/\n' })
  const second = copy.save('second', { '-a.txt': 'a2', '.quarnignore': 'build/\nout/\n' })
  copy.write({ '-a.txt': 'edit', 'b.txt': 'b2' })
  // As a save that was killed leaves it.
  copy.kelm('stage', 'b.txt')
  const restored = await restoreFile(copy.root, '-a.txt', first)
  expect(restored).toMatchObject({ ok: true, setAside: { files: ['-a.txt'] } })
  const { setAside } = restored as { setAside: { folder: string } }
  expect(readFileSync(join(setAside.folder, '-a.txt'), 'utf8')).toBe('edit')
  expect(['-a.txt', 'b.txt'].map(copy.text)).toEqual(['a1', 'b2'])
  expect(copy.kelm('--json', 'diff').match(/"path":"[^"]*"/g)).toEqual(['"path":"b.txt"'])
  expect(await restoreFile(copy.root, join(copy.root, '-a.txt'), first)).toEqual({ ok: true })
  expect(copy.kelm('--json', 'history', '9').match(/restored -a\.txt/g)).toHaveLength(1)
  expect(await restoreFile(copy.root, '.quarnignore', first)).toEqual({ ok: true, droppedNeverShare: ['out/'] })
  expect(await restoreFile(copy.root, 'none.txt', second)).toMatchObject({ ok: false })
  expect(await restoreFile(copy.root, 'b.txt/c.txt', second)).toMatchObject({
    error: expect.stringMatching(/^b\.txt is/),
  })
  expect(await restoreFile(copy.root, '../x', second)).toEqual({ ok: false, error: 'that file is not in this project' })
  setViewRules(copy.root, ['/b.txt'])
  expect(await restoreFile(copy.root, 'b.txt', first)).toMatchObject({ ok: false, code: 'out_of_view' })
})

test.skipIf(process.platform === 'win32')('a file comes back by way of no link, into another file', async () => {
  const copy = realCopy(ann, 'linked')
  const first = copy.save('first', { 'docs/a.txt': 'a', 'other/a.txt': 'b', 'c.txt': 'c' })
  copy.write({ docs: null, 'c.txt': null })
  symlinkSync('other', join(copy.root, 'docs'))
  symlinkSync(join(ann.home, 'elsewhere'), join(copy.root, 'c.txt'))
  const errors = [
    'docs is a link now: move it away, then restore docs/a.txt',
    expect.stringContaining('c.txt is a link'),
  ]
  for (const [at, path] of ['docs/a.txt', 'c.txt'].entries())
    expect(await restoreFile(copy.root, path, first)).toEqual({ ok: false, error: errors[at] })
  expect(copy.text('other/a.txt')).toBe('b')
})

test.runIf(process.platform === 'win32')(
  'a file that a program holds open is named, and nothing goes aside',
  async () => {
    const copy = realCopy(ann, 'held')
    const first = copy.save('first', { 'a.txt': 'a1' })
    copy.write({ 'a.txt': 'edit' })
    const types = 'void* __stdcall CreateFileW(str16, uint32, uint32, void*, uint32, uint32, void*)'
    const hold = koffi.load('kernel32.dll').func(types)
    // To read, for nobody else, as it exists.
    hold(join(copy.root, 'a.txt'), 0x80000000, 0, null, 3, 0, null)
    const error = 'a.txt is held open by another program: close it and try again'
    expect(await restoreFile(copy.root, 'a.txt', first)).toEqual({ ok: false, error })
    expect(existsSync(join(copy.root, '.quarn/velloran-set-aside'))).toBe(false)
  },
)

test('asked to, it saves first what was written there, and sets aside only what no save takes', async () => {
  const copy = realCopy(ann)
  const first = copy.save('first', { 'a.txt': 'a1', 'b.txt': 'b1', 'own.txt': 'shared once' })
  copy.save('second', { 'own.txt': null, '.quarnignore': 'own.txt\n' })
  copy.write({ 'a.txt': 'a chapter more', 'b.txt': 'b2', 'own.txt': 'never shared' })
  expect(await restoreFile(copy.root, 'a.txt', first, { savesFirst: true })).toEqual({ ok: true })
  expect(['a.txt', 'b.txt'].map(copy.text)).toEqual(['a1', 'b2'])
  const before = /"revision":"(\w+)"/.exec(copy.kelm('--json', 'history', '1', '--revision', '3'))![1]!
  expect(await textAtRevision(copy.root, 'a.txt', before)).toBe('a chapter more')
  expect(await textAtRevision(copy.root, 'b.txt', before)).toBe('b1')
  expect(await restoreFile(copy.root, 'own.txt', first, { savesFirst: true })).toMatchObject({
    ok: true,
    setAside: { files: ['own.txt'] },
  })
})

test('what somebody types while a file is restored is never written over', async () => {
  const copy = realCopy(ann)
  const first = copy.save('first', { 'a.txt': 'a1' })
  copy.save('second', { 'a.txt': 'a2' })
  const { typed, answer } = await whileTyping(join(copy.root, 'a.txt'), restoreFile(copy.root, 'a.txt', first))
  const { setAside } = answer as { setAside: { folder: string } }
  expect([copy.text('a.txt'), readFileSync(join(setAside.folder, 'a.txt'), 'utf8')]).toContain(typed)
})

test('what is typed into a saved file while its earlier text comes back goes aside, also while the disk takes its time', async () => {
  const copy = realCopy(ann)
  const first = copy.save('first', { 'a.txt': 'a1' })
  copy.save('second', { 'a.txt': 'a2' })
  duringFlush('velloran-tmp', () => copy.write({ 'a.txt': 'typed meanwhile' }))
  const { setAside } = (await restoreFile(copy.root, 'a.txt', first)) as FileRestored
  expect([copy.text('a.txt'), readFileSync(join(setAside!.folder, 'a.txt'), 'utf8')]).toEqual(['a1', 'typed meanwhile'])
})

test('a restore that fails writes over nothing that somebody typed where the file was', async () => {
  const copy = realCopy(ann)
  const first = copy.save('first', { 'a.txt': 'a1' })
  copy.write({ 'new.txt': 'draft' })
  const restoring = restoreFile(copy.root, 'new.txt', first)
  await vi.waitFor(() => expect(copy.text('new.txt')).toBeNull(), { timeout: 120_000, interval: 1 })
  copy.write({ 'new.txt': 'typed meanwhile' })
  const { ok, setAside } = (await restoring) as FileRestored
  expect([ok, copy.text('new.txt')]).toEqual([false, 'typed meanwhile'])
  expect(readFileSync(join(setAside!.folder, 'new.txt'), 'utf8')).toBe('draft')
})

test('the save of a restored file that could not be sent is counted as waiting', async () => {
  const copy = realCopy(ann)
  const first = copy.save('first', { 'a.txt': 'a1' })
  copy.save('second', { 'a.txt': 'a2' })
  changeProject(copy.root, record => void (record.vaultAt = 1))
  expect(await restoreFile(copy.root, 'a.txt', first)).toEqual({ ok: true })
  // A save of the same second counts as waiting too.
  const { saves } = await outgoing(copy.root)
  expect(saves[0]).toMatchObject({ message: 'restored a.txt' })
})

test('edits of a version shown at the path stay with that version', async () => {
  const copy = clashingCopy(ann, 'clash')
  expect(await swapSuperposition(copy.root, 'a.txt')).toEqual({ ok: true, here: ASIDE })
  copy.write({ 'a.txt': 'hers, edited\n' })
  const first = /"revision":"(\w+)"/.exec(copy.kelm('--json', 'history', '1', '--revision', '1'))![1]!
  expect(await restoreFile(copy.root, 'a.txt', first)).toEqual({ ok: true })
  expect(['a.txt', ASIDE].map(copy.text)).toEqual(['first\n', 'hers, edited\n'])

  await swapSuperposition(copy.root, 'a.txt')
  copy.write({ 'a.txt': 'hers, edited again\n' })
  expect(await restoreLastSaved(copy.root, ['a.txt'])).toMatchObject({ ok: true })
  expect(['a.txt', ASIDE].map(copy.text)).toEqual(['first\n', 'hers, edited again\n'])
})

test('a refused restore leaves the version that is shown there out of saves', async () => {
  const copy = clashingCopy(ann, 'refused')
  const record = readSuperposed(copy.root)
  const late = { ...record, paths: { 'b.txt': record.paths['a.txt']! } }
  const first = /"revision":"(\w+)"/.exec(copy.kelm('--json', 'history', '1', '--revision', '1'))![1]!
  copy.save('a later file', { 'b.txt': 'his\n', '.velloran/superposed': JSON.stringify(late) })
  expect(await swapSuperposition(copy.root, 'b.txt')).toMatchObject({ ok: true, here: ASIDE })
  expect(await restoreFile(copy.root, 'b.txt', first)).toMatchObject({ ok: false })
  expect(copy.text('b.txt')).toBe('hers\n')
  expect(await heldOutOfSaves(copy.root)).toEqual(['b.txt'])
})

test('changed files are the last save’s again, with their marks, and the edits lie together aside', async () => {
  const copy = realCopy(ann)
  copy.save('first', { 'a.txt': 'a1', 'b/b.txt': 'b1', 'c.txt': 'c1' })
  copy.write({ 'a.txt': 'a, edited', 'b/b.txt': 'b, edited', 'c.txt': 'c, edited' })
  copy.kelm('stage', 'a.txt')
  chmodSync(join(copy.root, 'a.txt'), 0o755)
  const restored = await restoreLastSaved(copy.root, ['a.txt', 'b/b.txt'])
  expect(restored).toMatchObject({ ok: true, setAside: { files: ['a.txt', 'b/b.txt'] } })
  const { setAside } = restored as { setAside: { folder: string } }
  expect(['a.txt', 'b/b.txt', 'c.txt'].map(copy.text)).toEqual(['a1', 'b1', 'c, edited'])
  expect(readFileSync(join(setAside.folder, 'b/b.txt'), 'utf8')).toBe('b, edited')
  expect(statSync(join(copy.root, 'a.txt')).mode & 0o111).toBe(0)
  expect(copy.kelm('--json', 'diff').match(/"path":"[^"]*"/g)).toEqual(['"path":"c.txt"'])
  expect(copy.kelm('status')).not.toContain('a.txt')
})

test('a folder stands for what was edited in it', async () => {
  const copy = realCopy(ann, 'folders')
  copy.save('first', { 'a.txt': 'a1', 'b/b.txt': 'b1', 'b/c/c.txt': 'c1' })
  copy.write({ 'a.txt': 'a2', 'b/b.txt': 'b2', 'b/c/c.txt': 'c2', 'b/new.txt': 'new' })
  expect(await restoreLastSaved(copy.root, ['b'])).toMatchObject({ setAside: { files: ['b/b.txt', 'b/c/c.txt'] } })
  expect(['a.txt', 'b/b.txt', 'b/c/c.txt', 'b/new.txt'].map(copy.text)).toEqual(['a2', 'b1', 'c1', 'new'])
})

test('a version that is shown in a folder is no edit to be taken back with the others there', async () => {
  const copy = clashingCopy(ann, 'shown')
  copy.save('another file', { 'b.txt': 'b' })
  await swapSuperposition(copy.root, 'a.txt')
  copy.write({ 'b.txt': 'b, edited' })
  expect(await restoreLastSaved(copy.root, ['.'])).toMatchObject({ setAside: { files: ['b.txt'] } })
  expect([copy.text('a.txt'), copy.text('b.txt')]).toEqual(['hers\n', 'b'])
})

test('what is taken back where a version is shown stays with that version', async () => {
  const copy = clashingCopy(ann, 'clash')
  expect(await swapSuperposition(copy.root, 'a.txt')).toEqual({ ok: true, here: ASIDE })
  const kept = copy.kelm('file', 'write', '--path', 'a.txt', '--output', join(copy.root, 'kept'))
  expect(kept).toBe('')
  copy.write({ 'a.txt': 'hers, edited\n' })
  expect(await restoreLastSaved(copy.root, ['a.txt'])).toMatchObject({ ok: true })
  expect([copy.text('a.txt'), copy.text(ASIDE)]).toEqual([copy.text('kept'), 'hers, edited\n'])
})

test('many edits go aside in steps, between which the process does its other things', async () => {
  const copy = realCopy(ann)
  const names = Array.from({ length: 600 }, (_, n) => `${n}.txt`)
  const allOf = (text: string) => Object.fromEntries(names.map(name => [name, text]))
  copy.save('first', allOf('saved'))
  copy.write(allOf('edited'))
  const aside = join(copy.root, '.quarn/velloran-set-aside')
  let [known, mostAtOnce] = [0, 0]
  const look = () => {
    const now = existsSync(aside) ? readdirSync(aside, { recursive: true }).length : 0
    mostAtOnce = Math.max(mostAtOnce, now - known)
    known = now
  }
  const looks = setInterval(look, 1)
  const restored = await restoreLastSaved(copy.root, names).finally(() => clearInterval(looks))
  look()
  expect(restored).toMatchObject({ ok: true, setAside: { files: names } })
  expect(mostAtOnce).toBeLessThan(names.length / 2)
})

test('a file that held marked lines is saved like any other once somebody has taken it back', async () => {
  const copy = realCopy(ann, 'marked')
  copy.save('first', { 'a.txt': 'one' })
  const kept = [{ path: 'a.txt', from: 'b.txt', of: 'b.txt', at: 1 }]
  copy.write({ 'a.txt': 'marked', '.quarn/velloran-swaps': JSON.stringify({ v: 1, paths: {}, kept }) })
  expect(await saveNow(copy.root)).toMatchObject({ saved: false, heldOut: [{ path: 'a.txt' }] })
  expect(await restoreLastSaved(copy.root, ['a.txt'])).toMatchObject({ ok: true })
  copy.write({ 'a.txt': 'two' })
  expect(await saveNow(copy.root)).toMatchObject({ saved: true })
  expect(copy.saved('a.txt')).toBe('two')
})
