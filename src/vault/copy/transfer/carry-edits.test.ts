/*
 * Runs saves, syncs and removals on a real copy that stands on an older save than its branch's
 * newest, with unsaved edits in it. Each way of saving has to bring the copy up to the newest save
 * and take the edits along, so that the next save doesn't undo what others did. The later tests
 * cover where that can't simply be merged: the same lines changed twice, a folder and a file in
 * each other's place, and typing during the move.
 */
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { whileTyping } from '../../../../test/support/meanwhile.ts'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { readPositionNow } from '../../history/position.ts'
import { readSuperposed } from '../clashes/beside/superposition-record.ts'
import { ignorePath } from '../moves/ignore-path.ts'
import { syncNow } from '../moves/pull.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { saveChangesWhileAway } from '../saves/automatic-saves.ts'
import { commitPaths } from '../saves/commit-paths.ts'
import { versionCycle } from '../saves/one-save.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, VELLORAN_MIN_FREE_BYTES: '0' } })

const lines = (...changed: string[]) => ['1', '2', '3', '4', '5', ...changed].join('\n')
const FIRST = { 'a.md': lines('6', '7', '8'), 'b.md': 'b', 'gone.md': 'g', '.quarnignore': 'build/\n', 'X/f': 'f' }
const SECOND = { 'a.md': lines('6', '7', 'eight'), 'gone.md': null, 'new.md': 'n', X: 'a file' }

/** A copy that stands on the first of two saves. */
function onOlderSave(name: string) {
  const copy = realCopy(ann, name)
  const first = copy.save('first', FIRST)
  // The folder X has to go before the second save can put a file of that name in its place.
  copy.write({ X: null })
  copy.save('second', SECOND)
  // The branch's tip stays at the second save while the copy goes back to the first. `carryEdits`
  // does nothing where the two are equal.
  copy.kelm('sync', first, '--reset')
  return copy
}

test.each<[string, (root: string) => Promise<unknown>]>([
  ['of everything, asked for by somebody who was not told', root => saveNow(root)],
  ['of a file', root => commitPaths(root, ['a.md'])],
  ['made by itself', root => versionCycle(root, ['a.md'], 'checkpoint')],
  ['of what changed while nobody watched', root => saveChangesWhileAway(root)],
  ['after getting up to date', async root => [await syncNow(root), await saveNow(root)]],
  ['that takes a file out of the project', async root => [await ignorePath(root, 'b.md'), await saveNow(root)]],
])('on an older save, one %s takes back nothing of what came since', async (name, save) => {
  const copy = onOlderSave(name.slice(-12))
  copy.write({ 'a.md': FIRST['a.md'].replace('1', 'one') })
  await save(copy.root)
  expect(['a.md', 'gone.md', 'new.md', 'X'].map(copy.saved)).toEqual([
    SECOND['a.md'].replace('1', 'one'),
    null,
    'n',
    'a file',
  ])
  // Had the move left others' changes behind, they would show up here as unsaved edits that take
  // them back.
  expect(copy.kelm('--json', 'diff')).not.toContain('fileDiff')
  expect(copy.saved('b.md')).toBe(name.includes('out of') ? null : 'b')
  expect(copy.text('b.md')).toBe('b')
})

test('where others changed the same lines since, a save on an older one keeps both versions', async () => {
  const copy = onOlderSave('clash')
  const mine = FIRST['a.md'].replace('8', 'acht')
  copy.write({ 'a.md': mine, 'b.md': 'mine, too' })
  // Of the two, one would be saved over what others wrote.
  expect(await commitPaths(copy.root, ['b.md'])).toMatchObject({ ok: false, error: expect.stringContaining('a.md') })
  // The refusal comes before any file is moved, so even the edit that clashes with nothing is
  // still unsaved and in place.
  expect([copy.text('a.md'), copy.text('b.md')]).toEqual([mine, 'mine, too'])
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: true, number: 4 })
  // Others' version keeps the file's own place in the save, and the person's lies at the path that
  // the record names.
  const { versions } = readSuperposed(copy.root).paths['a.md']!
  expect([copy.saved('a.md'), copy.saved(versions[0]!.at!), copy.saved('b.md')]).toEqual([
    SECOND['a.md'],
    mine,
    'mine, too',
  ])
})

test('an empty folder in the place of a file that others changed since keeps nobody from saving', async () => {
  const copy = onOlderSave('empty')
  copy.write({ 'a.md': null, 'b.md': 'edited' })
  // Saves know nothing of empty folders, so this counts as a deleted a.md. The folder has to be
  // dropped before the engine can put a file there.
  mkdirSync(join(copy.root, 'a.md'))
  expect(await saveNow(copy.root, 'as it is', { takesBack: true })).toMatchObject({ ok: true, saved: true })
  expect([copy.saved('a.md'), copy.saved('b.md')]).toEqual([null, 'edited'])
})

test('an edit in a folder that is a file by now stays, and its person learns what to do', async () => {
  const copy = onOlderSave('folder')
  // X is a file in the newest save, so X/f has no folder to go to. `changedByBoth` finds X among
  // the folders above it and refuses.
  copy.write({ 'X/f': 'edited' })
  const before = await readPositionNow(copy.root)
  expect(await saveNow(copy.root)).toMatchObject({ ok: false, error: expect.stringContaining('move X/f out of') })
  expect([copy.text('X/f'), await readPositionNow(copy.root)]).toEqual(['edited', before])
})

test('what is typed while the copy comes up to its newest save is never written over', async () => {
  const copy = onOlderSave('typing')
  copy.write({ 'a.md': FIRST['a.md'].replace('1', 'one') })
  const { typed, answer } = await whileTyping(join(copy.root, 'a.md'), saveNow(copy.root))
  const { aside = '' } = answer as { aside?: string }
  const folder = / set aside at (.+?), /.exec(aside)?.[1]
  // What was typed may end up in the file, in the save or in the folder set aside, depending on
  // when it was written. Any of them will do, as long as the last line isn't lost.
  const texts = [copy.text('a.md'), copy.saved('a.md'), folder && readFileSync(join(folder, 'a.md'), 'utf8')]
  const last = typed.trim().split('\n').at(-1)!
  expect(
    texts.some(text => text?.includes(last)),
    JSON.stringify([typed, texts, answer]),
  ).toBe(true)
})
