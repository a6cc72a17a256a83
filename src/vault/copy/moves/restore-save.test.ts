import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { whileTyping } from '../../../../test/support/meanwhile.ts'
import { become, newPerson } from '../../../../test/support/person.ts'
import { clashingCopy, RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { partialDownloads } from '../../downloads/partial-downloads.ts'
import { readPosition } from '../../history/position.ts'
import { setViewRules } from '../../history/view-rules-file.ts'
import { NOTHING_MARKER } from '../../rules/never-share-presets.ts'
import { runtimeOf } from '../../turns/runtime.ts'
import { swapSuperposition } from '../clashes/beside/swap.ts'
import { fileAt } from '../files/file-at.ts'
import { undoEdits } from '../files/undo-edits.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { writePick } from '../saves/commit/staging-list.ts'
import { getPaths } from '../view/get-paths.ts'
import { takePart } from './get-part-of-save.ts'
import { restoreAsSave } from './restore-as-save.ts'
import { restoreFile } from './restore-file.ts'
import { restoreVersion, type VersionRestored } from './restore-save.ts'

vi.mock('../files/file-at.ts', { spy: true })

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, VELLORAN_MIN_FREE_BYTES: '0' } })

test('the working files become those of the save, and unsaved edits are kept aside', async () => {
  const copy = realCopy(ann)
  const saved = { 'a.txt': 'a1', 'b.txt': 'b1', 'gone.txt': 'gone', 'out/x.txt': 'x', place: 'a file' }
  const first = copy.save('first', { ...saved, '.quarnignore': 'build/\n' })
  const rules = { 'out/x.txt': null, '.quarnignore': 'build/\nout/\n' }
  copy.save('second', { 'a.txt': 'a2', 'gone.txt': null, 'made.txt': 'made', place: null, ...rules })
  copy.write({ 'a.txt': 'edit', 'gone.txt': 'mine', 'new.txt': 'new', 'b.txt': null })
  copy.write({ '.quarnignore': '# why\nbuild/\nout/\n', 'out/x.txt': 'never shared', 'place/in.txt': 'a folder now' })
  const restored = await restoreVersion(copy.root, first)
  const files = ['.quarnignore', 'a.txt', 'gone.txt', 'out/x.txt', 'place/in.txt']
  expect(restored).toMatchObject({ ok: true, keptNeverShare: ['out/'] })
  expect([...(restored as VersionRestored).setAside!.files].sort()).toEqual(files)
  const text = (path: string) => existsSync(join(copy.root, path)) && readFileSync(join(copy.root, path), 'utf8')
  expect(['a.txt', 'b.txt', 'gone.txt', 'made.txt', 'new.txt'].map(text)).toEqual(['a1', 'b1', 'gone', false, 'new'])
  const { folder } = (restored as VersionRestored).setAside!
  expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('edit')
  expect(partialDownloads().map(({ path }) => path)).toEqual([folder])
  expect(runtimeOf(copy.root)).toMatchObject({ busy: false, versionCount: 1 })
})

test.each([
  ['edited', 'edit', 'what you changed: what the last save holds of b.txt could not be read'],
  ['deleted', null, 'b.txt, which could not be brought back'],
])(
  'a copy that went back is not told as where it was for a file whose saved text is damaged, and that was %s',
  async (_, now, but) => {
    const copy = realCopy(ann)
    const first = copy.save('first', { 'a.txt': 'a1', 'b.txt': 'b' })
    copy.save('second', { 'a.txt': 'a2' })
    copy.rot('b')
    copy.write({ 'b.txt': now })
    const error = `the files are as at that save, but for ${but}`
    expect(await restoreVersion(copy.root, first)).toMatchObject({ ok: false, error })
    expect([copy.text('a.txt'), copy.text('b.txt')]).toEqual(['a1', now])
    expect(runtimeOf(copy.root).versionCount).toBe(1)
  },
)

test('any number of deleted files comes back', async () => {
  const copy = realCopy(ann)
  const made = Object.fromEntries(Array.from({ length: 300 }, (_, at) => [`made/${at}.txt`, `${at}`]))
  const first = copy.save('first', made)
  copy.save('second', { 'made/0.txt': 'changed' })
  copy.write({ made: null })
  expect(await restoreVersion(copy.root, first)).toEqual({ ok: true })
  expect(Object.keys(made).map(copy.text)).toEqual(Object.values(made))
})

test('a new file is never lost to the folder whose place it took', async () => {
  const copy = realCopy(ann)
  const first = copy.save('first', { 'dir/a.txt': 'a' })
  const take = () => {
    copy.write({ dir: null })
    copy.write({ dir: 'new text' })
  }
  for (const restore of [() => restoreVersion(copy.root, first), () => restoreFile(copy.root, 'dir', first)]) {
    take()
    const { setAside } = (await restore()) as VersionRestored
    expect([copy.text('dir/a.txt'), readFileSync(join(setAside!.folder, 'dir'), 'utf8')]).toEqual(['a', 'new text'])
  }
  take()
  expect(await getPaths(copy.root, ['dir/a.txt'])).toMatchObject({ ok: false, error: expect.stringMatching(/^dir is/) })
  expect(copy.text('dir')).toBe('new text')
})

test('what somebody types while the copy goes back is never written over', async () => {
  const copy = realCopy(ann)
  const first = copy.save('first', { 'a.txt': 'a1', 'b.txt': 'b1' })
  copy.save('second', { 'a.txt': 'a2' })
  for (const file of ['a.txt', 'b.txt']) {
    copy.write({ [file]: 'edit' })
    const { typed, answer } = await whileTyping(join(copy.root, file), restoreVersion(copy.root, first))
    const { setAside } = answer as VersionRestored
    const aside = setAside ? join(setAside.folder, file) : ''
    const texts = [join(copy.root, file), aside].map(path => existsSync(path) && readFileSync(path, 'utf8'))
    expect(texts, JSON.stringify(answer)).toContain(typed)
  }
})

test('edits come back to their places, but not over what was written there since', async () => {
  const copy = realCopy(ann)
  copy.save('first', { 'a.txt': 'a1', 'b.txt': 'b1' })
  copy.write({ 'a.txt': 'edit of a', 'b.txt': 'edit of b' })
  const { putBack } = await undoEdits(copy.root, ['a.txt', 'b.txt'])
  copy.write({ 'a.txt': 'written since' })
  const left = putBack()
  expect(['a.txt', 'b.txt'].map(copy.text)).toEqual(['written since', 'edit of b'])
  expect(readFileSync(join(left!.folder, 'a.txt'), 'utf8')).toBe('edit of a')
})

test('a version shown here, or a copy beside its clash, would be lost, so the restore is refused', async () => {
  const copy = clashingCopy(ann, 'clash')
  const save = copy.save('more', { 'b.txt': 'b' })
  await swapSuperposition(copy.root, 'a.txt', { beside: true })
  expect(await restoreVersion(copy.root, save)).toMatchObject({
    ok: false,
    error: expect.stringMatching(
      /^a\.txt is in superposition with a copy beside it \(a~ann\.txt\): a restore would remove that copy\..*then restore\.$/,
    ),
  })
  await swapSuperposition(copy.root, 'a.txt')
  expect((await restoreVersion(copy.root, save)).error).toContain('with another version swapped in here')
})

test('only one restore runs at a time, and none while the project is busy', async () => {
  const copy = realCopy(ann)
  const first = copy.save('first', { 'a.txt': 'a1' })
  const answers = await Promise.all([restoreVersion(copy.root, first), restoreVersion(copy.root, first)])
  expect(answers).toMatchObject([{ ok: true }, { ok: false, code: 'already_running' }])
  runtimeOf(copy.root).busy = true
  expect(await restoreVersion(copy.root, first)).toEqual({ ok: false, error: 'busy, try again in a moment' })
  for (const id of ['abcde', first.toUpperCase(), '--reset'])
    expect(await restoreVersion(copy.root, id)).toEqual({ ok: false, error: 'bad version id' })
})

const MOVED = 'a text that is long enough to be known again'

test('an earlier save becomes the newest one, with the files that came, went and moved since', async () => {
  const copy = realCopy(ann)
  copy.save('first', {
    'a.txt': 'a1',
    'app/[slug].tsx': 's1',
    'gone.txt': 'gone',
    'old.txt': MOVED,
    '.quarnignore': 'build/\n',
  })
  copy.save('second', {
    'a.txt': 'a2',
    'app/[slug].tsx': 's2',
    'gone.txt': null,
    'old.txt': null,
    'new.txt': MOVED,
    'made.txt': 'made',
    '.quarnignore': 'build/\nout/\n',
  })
  // What the person has staged and edited besides is no part of it.
  copy.write({ 'mine.txt': 'mine' })
  writePick(copy.root, ['mine.txt'])
  const restored = await restoreAsSave(copy.root, 1)
  expect(restored).toMatchObject({ ok: true, saved: true, pushed: false, number: 1, keptNeverShare: ['out/'] })
  const paths = ['a.txt', 'app/[slug].tsx', 'gone.txt', 'old.txt', 'new.txt', 'made.txt', 'mine.txt', '.quarnignore']
  expect(paths.map(copy.text)).toEqual(['a1', 's1', 'gone', MOVED, null, null, 'mine', 'build/\nout/\n'])
  // Everything but the person's own file is in the save.
  expect(copy.kelm('--json', 'diff').match(/"path":"[^"]*"/g)).toEqual(['"path":"mine.txt"'])
  expect(copy.kelm('--json', 'history', '1')).toContain('restored #1')
})

test('where one file cannot be written, all stay as they are', async () => {
  const copy = realCopy(ann, 'blocked')
  copy.save('first', { 'a.txt': 'a1', 'b.txt': 'b1', 'c.txt': 'c', 'gone.txt': 'gone', '.quarnignore': '*.log\n' })
  copy.save('second', { 'a.txt': 'a2', 'b.txt': 'b2', 'c.txt': null, 'gone.txt': null, 'made/b.txt': 'b' })
  copy.write({ 'c.txt/never-shared.log': 'mine' })
  const real = await vi.importActual<{ fileAt: typeof fileAt }>('../files/file-at.ts')
  vi.mocked(fileAt).mockImplementation(async (...asked) => {
    if (asked[1] === 'c.txt') {
      await expect.poll(() => copy.text('b.txt')).toBe('b1')
      copy.write({ 'b.txt': 'typed meanwhile' })
    }
    return real.fileAt(...asked)
  })
  expect(await restoreAsSave(copy.root, 1)).toMatchObject({ ok: false, error: expect.stringContaining('c.txt') })
  vi.mocked(fileAt).mockReset()
  expect(['a.txt', 'gone.txt', 'made/b.txt'].map(copy.text)).toEqual(['a2', null, 'b'])
  expect(copy.text('b.txt')).toBe('typed meanwhile')
})

test('a save that another process made a moment ago counts', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const copy = realCopy(ann)
  const first = copy.save('first', { 'a.txt': 'a1' })
  expect(await readPosition(copy.root)).toMatchObject({ revision: first })
  copy.save('second', { 'a.txt': 'a2' })
  expect(await takePart(copy.root, first, ['a.txt'])).toMatchObject({ ok: true, taken: ['a.txt'] })
  copy.save('third', { 'a.txt': 'a3' })
  expect(await restoreAsSave(copy.root, 1)).toMatchObject({ ok: true, saved: true, files: ['a.txt'] })
  vi.useRealTimers()
})

test('what no save can take is not told as saved', async () => {
  const copy = realCopy(ann)
  copy.save('first', { 'sub/a.txt': 'a' })
  copy.save('second', { sub: null })
  // A folder with an engine folder of its own is another project.
  copy.write({ 'sub/.quarn/id': 'another' })
  expect(await restoreAsSave(copy.root, 1)).toEqual({ ok: true, files: ['sub/a.txt'], saved: false })
})

test('a save that shared secrets too does not open those of this copy', async () => {
  const copy = realCopy(ann)
  copy.save('shares all', { 'a.txt': 'a1', '.quarnignore': `${NOTHING_MARKER}\n` })
  copy.save('no longer', { 'a.txt': 'a2', '.quarnignore': 'build/\n' })
  copy.write({ '.env': 'secret' })
  expect(await restoreAsSave(copy.root, 1)).toMatchObject({ ok: true, saved: true })
  expect(await saveNow(copy.root)).toMatchObject({ ok: true })
  expect([copy.saved('a.txt'), copy.saved('.env')]).toEqual(['a1', null])
})

test('a file comes back where folders have taken its place, and emptied folders go', async () => {
  const copy = realCopy(ann)
  copy.save('first', { notes: 'n1' })
  copy.save('second', { notes: null })
  copy.save('third', { 'notes/by/day.txt': 'd', 'art/old/a.txt': 'a' })
  expect(await restoreAsSave(copy.root, 1)).toMatchObject({ ok: true, saved: true })
  expect(copy.text('notes')).toBe('n1')
  expect(existsSync(join(copy.root, 'art'))).toBe(false)
})

test('what a restore that was killed had taken is saved by the next one', async () => {
  const copy = realCopy(ann)
  copy.save('first', { 'a.txt': 'a1' })
  copy.save('second', { 'a.txt': 'a2', 'b.txt': 'b' })
  copy.write({ 'a.txt': 'a1', 'b.txt': null })
  expect(await restoreAsSave(copy.root, 1)).toMatchObject({ ok: true, saved: true, files: ['a.txt', 'b.txt'] })
  expect(copy.kelm('--json', 'diff')).not.toContain('fileDiff')
})

test('a version that was set aside for a clash then does not come back as a file', async () => {
  const copy = realCopy(ann)
  const aside = '.velloran/versions/a~bob.txt'
  copy.save('clash', { 'a.txt': 'a1', [aside]: MOVED })
  copy.save('settled as two files', { 'a.txt': 'a2', [aside]: null, 'a~bob.txt': MOVED })
  expect(await restoreAsSave(copy.root, 1)).toMatchObject({ ok: true, saved: true })
  expect(['a.txt', 'a~bob.txt', aside].map(copy.text)).toEqual(['a1', null, null])
})

test('nothing moves over unsaved edits, from an older save, or outside the view', async () => {
  const copy = realCopy(ann)
  const first = copy.save('first', { 'docs/a.txt': 'a1', 'b.txt': 'b1' })
  const second = copy.save('second', { 'docs/a.txt': 'a2' })
  copy.write({ 'docs/a.txt': 'edit' })
  expect(await restoreAsSave(copy.root, '1')).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^save first: you have unsaved changes to docs\/a\.txt/),
  })
  copy.write({ 'docs/a.txt': 'a2' })
  setViewRules(copy.root, ['/docs/'])
  expect(await restoreAsSave(copy.root, first)).toEqual({ ok: true, files: [], outside: ['docs/a.txt'], saved: false })
  setViewRules(copy.root, [])
  expect(await restoreAsSave(copy.root, second)).toEqual({ ok: true, files: [], saved: false })
  expect(await restoreVersion(copy.root, first)).toEqual({ ok: true })
  expect(await restoreAsSave(copy.root, second)).toMatchObject({ ok: false, code: 'not_on_newest' })
})

test('a save from before most files were made comes back whole: what it lacks is meant to go', async () => {
  const copy = realCopy(ann)
  copy.save('first', { 'a.txt': 'a1' })
  const made = Array.from({ length: 150 }, (_, at) => `made/${at}.txt`)
  copy.save('second', { 'a.txt': 'a2', ...Object.fromEntries(made.map(path => [path, path])) })
  expect(await restoreAsSave(copy.root, 1)).toMatchObject({ ok: true, saved: true, number: 1 })
  expect(copy.kelm('--json', 'diff')).not.toContain('fileDiff')
})
