import { expect, test, vi } from 'vitest'
import { typeMeanwhile } from '../../../../test/support/meanwhile.ts'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { setViewRules } from '../../history/view-rules-file.ts'
import { takePart } from './get-part-of-save.ts'

vi.mock('../files/file-at.ts', { spy: true })

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, VELLORAN_MIN_FREE_BYTES: '0' } })

const MOVED = 'a text that is long enough to be known again'

/** A copy on its second save: since the first, files were changed, moved, deleted and made. */
function movedOn() {
  const copy = realCopy(ann)
  copy.save('first', { 'a.txt': 'a1', 'b.txt': 'b1', 'docs/old.txt': MOVED, 'gone.txt': 'gone', place: 'a file' })
  const second = copy.save('second', {
    'a.txt': 'a2',
    'b.txt': 'b2',
    'docs/old.txt': null,
    'docs/new.txt': MOVED,
    'gone.txt': null,
    'made.txt': 'made',
    place: null,
    'place/in.txt': 'a folder now',
  })
  return { ...copy, second }
}

test('takes what is named, with moves and deletions, and leaves the rest', async () => {
  const copy = movedOn()
  expect(await takePart(copy.root, '1', ['docs\\', './gone.txt', 'made.txt', 'place', 'a.txt/no'])).toEqual({
    ok: true,
    changed: true,
    taken: ['docs/old.txt', 'gone.txt', 'made.txt', 'place', 'place/in.txt'],
  })
  const paths = ['a.txt', 'docs/old.txt', 'docs/new.txt', 'gone.txt', 'made.txt', 'place']
  expect(paths.map(copy.text)).toEqual(['a2', MOVED, null, 'gone', null, 'a file'])
  expect(await takePart(copy.root, copy.second, ['a.txt'])).toEqual({ ok: true, changed: false, taken: [] })
})

test('what was deleted since the last save comes back as that save has it, whether it differs there or not', async () => {
  const copy = realCopy(ann)
  copy.save('first', { 'docs/a.txt': 'a1', 'docs/b.txt': 'b', 'docs/c.txt': 'c' })
  copy.save('second', { 'docs/a.txt': 'a2' })
  for (const named of ['docs', '.']) {
    copy.write({ 'docs/a.txt': null, 'docs/b.txt': null })
    expect(await takePart(copy.root, '1', [named])).toMatchObject({ ok: true, taken: ['docs/a.txt', 'docs/b.txt'] })
    expect(['docs/a.txt', 'docs/b.txt'].map(copy.text)).toEqual(['a1', 'b'])
  }
  copy.write({ 'docs/b.txt': null })
  expect(await takePart(copy.root, '2', ['docs/b.txt'])).toMatchObject({ ok: true, taken: ['docs/b.txt'] })
})

test('what is unsaved is refused, unless it is what that save has', async () => {
  const copy = movedOn()
  copy.write({ 'a.txt': 'a1', 'b.txt': 'my own', 'gone.txt': 'mine too' })
  expect(await takePart(copy.root, '1', ['a.txt'])).toEqual({ ok: true, changed: false, taken: [] })
  expect(await takePart(copy.root, '1', ['a.txt', 'b.txt', 'gone.txt', 'made.txt'])).toEqual({
    ok: false,
    changed: false,
    error: 'save first: you have unsaved changes to b.txt, gone.txt, which that save also changes',
  })
  expect(['a.txt', 'b.txt', 'gone.txt', 'made.txt'].map(copy.text)).toEqual(['a1', 'my own', 'mine too', 'made'])
})

test('edits that no list of changes tells of are not written over either', async () => {
  const copy = realCopy(ann)
  copy.save('with keys', { '.quarnignore': '# velloran: nothing\n', 'notes/secret.txt': 'theirs', 'in/new.txt': MOVED })
  copy.save('without', { '.quarnignore': '', 'notes/secret.txt': null, 'in/new.txt': null, 'out/old.txt': MOVED })
  copy.write({ '.quarnignore': 'notes/\n# why\n', 'notes/secret.txt': 'my own', 'out/old.txt': 'left out, and mine' })
  for (const name of ['notes', '.quarnignore'])
    expect(await takePart(copy.root, '1', [name])).toMatchObject({ ok: false, changed: false })
  setViewRules(copy.root, ['/out/'])
  expect(await takePart(copy.root, '1', ['in'])).toMatchObject({ ok: true, taken: ['in/new.txt'] })
  const texts = ['notes/\n# why\n', 'my own', 'left out, and mine']
  expect(['.quarnignore', 'notes/secret.txt', 'out/old.txt'].map(copy.text)).toEqual(texts)
})

test('what the copy leaves out is refused with the way to take it in', async () => {
  const copy = movedOn()
  setViewRules(copy.root, ['/docs/'])
  expect(await takePart(copy.root, '1', ['docs'])).toMatchObject({
    error:
      'docs/old.txt is outside what this copy keeps: take it in first (`quarn sparse-checkout add`), then ask again',
  })
  expect(await takePart(copy.root, '99', ['docs'])).toMatchObject({ error: 'no save 99 in project' })
})

test('what is typed while a file comes down is not written over', async () => {
  const copy = movedOn()
  await typeMeanwhile(copy, 'a.txt')
  expect(await takePart(copy.root, '1', ['a.txt'])).toMatchObject({ ok: false, changed: false })
  expect(copy.text('a.txt')).toBe('typed meanwhile')
})
