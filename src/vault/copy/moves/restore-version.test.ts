import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { whileTyping } from '../../../../test/support/meanwhile.ts'
import { become, newPerson } from '../../../../test/support/person.ts'
import { clashingCopy, RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { partialDownloads } from '../../downloads/partial-downloads.ts'
import { runtimeOf } from '../../turns/runtime.ts'
import { swapSuperposition } from '../clashes/beside/swap.ts'
import { getPaths } from '../view/get-paths.ts'
import { restoreFile } from './restore-file.ts'
import { restoreVersion, type VersionRestored } from './restore-version.ts'
import { undoEdits } from './undo-edits.ts'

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
