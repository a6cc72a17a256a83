import { existsSync, mkdirSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { typeMeanwhile } from '../../../../test/support/meanwhile.ts'
import { become, newPerson } from '../../../../test/support/person.ts'
import { ASIDE, clashingCopy, RESIDENT_ENGINE, type RealCopy } from '../../../../test/support/real-copy.ts'
import { withHeldFileLock } from '../../../base/file-lock.ts'
import { fileHistoryQuiet } from '../../history/files-at-saves/file-history.ts'
import { setViewRules } from '../../history/view-rules-file.ts'
import { textAtRevision } from '../files/file-at.ts'
import { restoreFile } from '../moves/restore-file.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { commitVersion } from '../saves/commit/commit.ts'
import { unstagePaths } from '../saves/commit/staging-list.ts'
import { commitPaths } from '../saves/commit-paths.ts'
import { clearSettledVersions } from './apply-settling.ts'
import { heldOutOfSaves } from './beside/held-out-of-saves.ts'
import { readSuperposed, writeSuperposed } from './beside/superposition-record.ts'
import { swapSuperposition } from './beside/swap.ts'
import { restoreSwaps } from './beside/swaps-after-run.ts'
import { writeSwaps } from './beside/swaps-record.ts'
import { settleSuperposition } from './settle.ts'
import { resolveThree } from './three-way-view.ts'

vi.mock('../files/file-at.ts', { spy: true })
vi.mock('../saves/commit/commit.ts', { spy: true })

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

const texts = (copy: RealCopy, ...paths: string[]) => paths.map(copy.text)

test('a settled file is saved as chosen, and nothing of its clash is left', async () => {
  const copy = clashingCopy(ann, 'chosen')
  await swapSuperposition(copy.root, 'a.txt', { beside: true, all: true })
  expect(await settleSuperposition(copy.root, ['./a.txt'], 'mine')).toEqual({
    ok: true,
    settled: ['a.txt'],
    open: 0,
    pushed: false,
  })
  expect([copy.saved('a.txt'), copy.saved(ASIDE)]).toEqual(['hers\n', null])
  expect(texts(copy, 'a.txt', 'a~ann.txt', 'a~original.txt')).toEqual(['hers\n', null, null])
  expect(existsSync(join(copy.root, dirname(ASIDE)))).toBe(false)
  expect(readSuperposed(copy.root)).toMatchObject({
    paths: {},
    settled: [expect.stringMatching(/\|bob$/), expect.stringMatching(/\|ann$/)],
  })
  expect(await settleSuperposition(copy.root, [], 'kept')).toEqual({
    ok: false,
    error: 'nothing here is in superposition',
  })
})

test('"both" leaves two files, and a copy saved elsewhere or a side that is not there changes nothing', async () => {
  const copy = clashingCopy(ann, 'both')
  const settling = () => settleSuperposition(copy.root, [], 'both')
  const whileSavedElsewhere = await withHeldFileLock(join(copy.root, '.quarn/velloran-save'), settling, 0)
  expect(whileSavedElsewhere).toMatchObject({ error: expect.stringMatching(/^busy/) })
  process.env.VELLORAN_FREE_BYTES = '1000'
  expect(await settling()).toMatchObject({ error: expect.stringContaining('Nothing was changed') })
  delete process.env.VELLORAN_FREE_BYTES
  expect(await settleSuperposition(copy.root, [], 'other', { by: 'carol' })).toEqual({
    ok: false,
    error: 'no version of a.txt by carol',
  })
  expect(await settleSuperposition(copy.root, [], 'other', { onto: 'b.txt' })).toMatchObject({
    code: 'not_moved_there',
  })
  // As left by a settling that was cut short.
  copy.write({ 'a~ann.txt': 'hers\n' })
  expect(await settleSuperposition(copy.root, [], 'both')).toMatchObject({ ok: true })
  expect(['a.txt', 'a~ann.txt', ASIDE].map(copy.saved)).toEqual(['his\n', 'hers\n', null])
})

test.each([false, true])('a version set aside goes where its file was moved to since, shown: %s', async isShown => {
  const copy = clashingCopy(ann, 'moved')
  copy.save('moved', { 'a.txt': null, 'b.txt': 'his\n' })
  if (isShown) {
    writeSwaps(copy.root, { v: 1, paths: { 'a.txt': { at: ASIDE } } })
    copy.write({ 'a.txt': 'hers\n' })
  }
  expect(await settleSuperposition(copy.root, ['a.txt'], 'other', { onto: 'b.txt' })).toMatchObject({
    ok: true,
    open: 0,
  })
  expect(['a.txt', 'b.txt', ASIDE].map(copy.saved)).toEqual([null, 'hers\n', null])
  // It was her own, by whatever word she chose it.
  expect(copy.kelm('--json', 'history', '1')).toContain('settled a.txt: kept mine onto b.txt')
})

test('a choice that drops later saves has to be said twice', async () => {
  const copy = clashingCopy(ann, 'drops')
  // The save that his side stood on need not be one that changed this file.
  const record = readSuperposed(copy.root)
  record.paths['a.txt']!.kept.save = copy.save('something else', { 'b.txt': 'b\n' })
  writeSuperposed(copy.root, record)
  copy.save('his again', { 'a.txt': 'his, later\n' })
  const refused = await settleSuperposition(copy.root, ['a.txt'], 'other')
  expect(refused).toMatchObject({
    ok: false,
    code: 'drops_later_saves',
    drops: [{ path: 'a.txt', by: 'ann', saves: [{ number: 6, message: 'his again' }] }],
    error: expect.stringMatching(
      /^keeping ann's version of a.txt drops what a later save changed in it: #6 "his again" by Ann\. /,
    ),
  })
  expect(texts(copy, 'a.txt', ASIDE)).toEqual(['his, later\n', 'hers\n'])
  expect(await settleSuperposition(copy.root, ['a.txt'], 'other', { confirm: true })).toMatchObject({ ok: true })
  expect(copy.saved('a.txt')).toBe('hers\n')
})

test.each([
  ['the kept version', 'other', false, 'hers\n'],
  ['a shown version', 'kept', true, 'his\n'],
] as const)(
  'edits of %s that no save has are kept as a file when the choice would end them',
  async (_, choice, shown, left) => {
    const copy = clashingCopy(ann, choice)
    if (shown) await swapSuperposition(copy.root, 'a.txt')
    copy.write({ 'a.txt': 'with my notes\n' })
    expect(await settleSuperposition(copy.root, ['a.txt'], choice)).toMatchObject({ ok: true })
    expect(texts(copy, 'a.txt', 'a~kept.txt')).toEqual([left, 'with my notes\n'])
    expect(copy.saved('a~kept.txt')).toBeNull()
  },
)

test.each(['mine', 'kept'] as const)('a settling whose save failed is done again, as "%s" too', async choice => {
  const copy = clashingCopy(ann, `again ${choice}`)
  vi.mocked(commitVersion).mockResolvedValueOnce({ ok: false, out: 'the disk is full' })
  const failed = { ok: false, error: expect.stringMatching(/^settled here, and not saved yet/) }
  expect(await settleSuperposition(copy.root, ['a.txt'], 'mine')).toMatchObject(failed)
  expect(await settleSuperposition(copy.root, ['a.txt'], choice)).toMatchObject({ ok: true, settled: ['a.txt'] })
  const text = choice === 'mine' ? 'hers\n' : 'his\n'
  expect([copy.saved('a.txt'), copy.text('a.txt'), copy.text(ASIDE)]).toEqual([text, text, null])
  expect(readSuperposed(copy.root)).toMatchObject({ paths: {}, settled: [expect.anything(), expect.anything()] })
})

test('a clash that is opened again, and then not settled, counts as settled for nobody', async () => {
  const copy = clashingCopy(ann, 'open again')
  vi.mocked(commitVersion).mockResolvedValueOnce({ ok: false, out: 'the disk is full' })
  expect(await settleSuperposition(copy.root, ['a.txt'], 'mine')).toMatchObject({ ok: false })
  expect(await settleSuperposition(copy.root, ['a.txt'], 'other', { by: 'zoe' })).toMatchObject({ ok: false })
  const { paths, settled = [] } = readSuperposed(copy.root)
  expect([Object.keys(paths), settled]).toEqual([['a.txt'], []])
})

test('a version whose clash somebody settled who was killed then lies in no later save', async () => {
  const copy = clashingCopy(ann, 'killed')
  const note = {
    '.quarn/velloran-in-hand/settled-versions-0-abc': JSON.stringify({ versions: [ASIDE, '.velloran/../a.txt'] }),
  }
  copy.write(note)
  await clearSettledVersions(copy.root)
  // The clash is open still.
  expect(texts(copy, ASIDE)).toEqual(['hers\n'])
  copy.write({ ...note, '.velloran/superposed': '{"v":1,"paths":{}}' })
  await clearSettledVersions(copy.root)
  expect(texts(copy, ASIDE, 'a.txt')).toEqual([null, 'his\n'])
})

test('a version that lies there already, as where settling was cut short, is kept only once', async () => {
  const copy = clashingCopy(ann, 'twice')
  copy.write({ 'a.txt': 'hers\n' })
  expect(await settleSuperposition(copy.root, ['a.txt'], 'other')).toMatchObject({ ok: true })
  expect(texts(copy, 'a.txt', 'a~kept.txt')).toEqual(['hers\n', null])
})

test.each([
  ['the kept version', 'other', false, 'hers\n'],
  ['a shown version', 'kept', true, 'his\n'],
] as const)('typed text of %s is a version in the history where that is wanted', async (_, choice, shown, left) => {
  const copy = clashingCopy(ann, `typed ${choice}`)
  if (shown) await swapSuperposition(copy.root, 'a.txt')
  copy.write({ 'a.txt': 'with my notes\n' })
  expect(await settleSuperposition(copy.root, ['a.txt'], choice, { saveTyped: true })).toMatchObject({ ok: true })
  expect(texts(copy, 'a.txt', 'a~kept.txt')).toEqual([left, null])
  expect(copy.saved('a.txt')).toBe(left)
  const [, typed] = await fileHistoryQuiet(copy.root, 'a.txt')
  expect(await textAtRevision(copy.root, 'a.txt', typed!.signature)).toBe('with my notes\n')
})

test('a three-way view takes no text with it, looked at again or settled otherwise', async () => {
  const copy = clashingCopy(ann, 'views')
  copy.write({ 'a.txt': 'his, with my notes\n' })
  const view = () => resolveThree(copy.root, 'a.txt')
  expect(await view()).toMatchObject({ ok: true, merged: true, conflicts: 1, branchFrom: 'path' })
  const merged = texts(copy, 'a.txt')
  expect(await view()).toMatchObject({ ok: true, merged: true })
  expect(texts(copy, 'a.txt', 'a.txt~branch')).toEqual([...merged, 'his, with my notes\n'])
  expect((await heldOutOfSaves(copy.root)).sort()).toEqual(['a.txt', 'a.txt~ann', 'a.txt~base', 'a.txt~branch'])
  expect(await settleSuperposition(copy.root, [], 'theirs')).toMatchObject({ ok: true })
  expect(texts(copy, 'a.txt~branch', 'a.txt~ann', 'a~kept.txt')).toEqual([null, null, 'his, with my notes\n'])
})

test("a file of the project's own stays although a version could bear its name", async () => {
  const copy = clashingCopy(ann, 'own-name')
  copy.save('both kept, of an earlier clash', { 'a.txt~ann': 'her own\n' })
  expect(await resolveThree(copy.root, 'a.txt')).toMatchObject({ merged: true })
  expect(copy.text('a.txt~ann-2')).toBe('hers\n')
  expect(await settleSuperposition(copy.root, [], 'kept')).toMatchObject({ ok: true })
  expect(texts(copy, 'a.txt~ann', 'a.txt~ann-2')).toEqual(['her own\n', null])
})

test.each([
  ['settled', (copy: RealCopy) => settleSuperposition(copy.root, [], 'kept')],
  ['looked at again', (copy: RealCopy) => resolveThree(copy.root, 'a.txt')],
])('a line taken out of the version beside a view stays in the view kept, when it is %s', async (_, go) => {
  const copy = clashingCopy(ann, 'taken out')
  copy.write({ 'a.txt': 'his, with my notes\n' })
  await resolveThree(copy.root, 'a.txt')
  copy.write({ 'a.txt~branch': 'other words\n' })
  expect(await go(copy)).toMatchObject({ ok: true })
  expect(copy.text('a~kept.txt')).toContain('his, with my notes\n')
})

test('the marked lines of a three-way view reach nobody, and go when a side is picked', async () => {
  const copy = clashingCopy(ann, 'marked')
  expect(await resolveThree(copy.root, 'a.txt')).toMatchObject({ merged: true, conflicts: 1 })
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: false, heldOut: [{ path: 'a.txt' }] })
  expect(await settleSuperposition(copy.root, ['a.txt'], 'file')).toMatchObject({ ok: false })
  expect(await settleSuperposition(copy.root, ['a.txt'], 'both')).toMatchObject({ ok: true })
  expect([...texts(copy, 'a.txt'), copy.saved('a.txt')]).toEqual(['his\n', 'his\n'])
})

const movedView = async (name: string) => {
  const copy = clashingCopy(ann, name)
  await resolveThree(copy.root, 'a.txt')
  mkdirSync(join(copy.root, 'docs'))
  renameSync(join(copy.root, 'a.txt'), join(copy.root, 'docs/a.txt'))
  copy.write({ 'b.txt': 'b' })
  return copy
}

test.each([
  ['kept', 'his\n'],
  ['other', 'hers\n'],
] as const)('marked lines reach nobody from where somebody moved them, and "%s" goes there', async (choice, text) => {
  const copy = await movedView(`moved ${choice}`)
  const held = { path: 'docs/a.txt', why: 'it holds both versions between marked lines' }
  const gone = { path: 'a.txt', why: 'it is gone from here, and its two versions are not settled' }
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: true, heldOut: [gone, held] })
  expect(await commitPaths(copy.root, ['docs'])).toMatchObject({ ok: false, heldOut: [held] })
  expect(['a.txt', 'docs/a.txt', 'b.txt'].map(copy.saved)).toEqual(['his\n', null, 'b'])
  expect(await settleSuperposition(copy.root, [], 'file')).toMatchObject({
    error: expect.stringMatching(/^docs\/a.txt/),
  })
  expect(await settleSuperposition(copy.root, [], choice)).toMatchObject({ ok: true, open: 0 })
  expect(['a.txt', 'docs/a.txt'].map(copy.saved)).toEqual([null, text])
  expect(texts(copy, 'a.txt', 'docs/a.txt', 'a.txt~branch')).toEqual([null, text, null])
})

test('a clashing file that was moved with its marked lines to where a partial copy keeps nothing stays for others', async () => {
  const copy = await movedView('out of view')
  setViewRules(copy.root, ['/docs/'])
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: true, heldOut: [{ path: 'a.txt' }] })
  expect(await settleSuperposition(copy.root, [], 'kept')).toMatchObject({ ok: true, open: 0 })
  expect([...texts(copy, 'a.txt'), copy.saved('a.txt')]).toEqual(['his\n', 'his\n'])
})

test('a copy behind its branch is told to catch up, which nothing left staged keeps it from', async () => {
  const copy = clashingCopy(ann, 'behind')
  const earlier = copy.save('five', { 'b.txt': '5', 'c.txt': '5' })
  const here = copy.save('six', { 'b.txt': '6', 'c.txt': '6' })
  copy.save('seven', { 'b.txt': '7' })
  copy.kelm('sync', here)
  const behind = { ok: false, error: expect.stringContaining('Catch up to v7 first') }
  expect(await settleSuperposition(copy.root, [], 'other')).toMatchObject(behind)
  expect([...texts(copy, 'a.txt', ASIDE), readSuperposed(copy.root).paths['a.txt']]).toMatchObject([
    'his\n',
    'hers\n',
    {},
  ])
  expect(await restoreFile(copy.root, 'c.txt', earlier)).toEqual({ ok: true })
  expect(['b.txt', 'c.txt'].map(copy.saved)).toEqual(['7', '5'])

  copy.write({ 'd.txt': 'staged by a save that was cut short' })
  copy.kelm('stage', 'd.txt')
  await unstagePaths(copy.root, ['.'])
  expect(() => copy.kelm('sync', here)).not.toThrow()
})

test('no version is settled on where a partial copy keeps nothing, since no save would take it', async () => {
  const copy = clashingCopy(ann, 'clash out of view')
  setViewRules(copy.root, ['/a*.txt'])
  for (const choice of ['other', 'both'] as const)
    expect(await settleSuperposition(copy.root, [], choice)).toMatchObject({ ok: false, code: 'out_of_view' })
  copy.write({ 'a.txt': 'his and hers\n' })
  expect(await settleSuperposition(copy.root, [], 'file')).toMatchObject({ ok: false, code: 'out_of_view' })
  expect(await settleSuperposition(copy.root, [], 'kept')).toMatchObject({ ok: true, open: 0 })
  expect(copy.saved('a.txt')).toBe('his\n')
})

test('marked lines put together where somebody moved them are saved there', async () => {
  const copy = await movedView('put together')
  copy.write({ 'docs/a.txt': 'his and hers\n' })
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: true })
  expect(['a.txt', 'docs/a.txt'].map(copy.saved)).toEqual(['his\n', 'his and hers\n'])
  expect(await settleSuperposition(copy.root, [], 'file')).toMatchObject({ ok: true, open: 0 })
  expect(['a.txt', 'docs/a.txt'].map(copy.saved)).toEqual([null, 'his and hers\n'])
})

test('a copy of marked lines goes with its clash, and stops nobody who put them together', async () => {
  const copy = clashingCopy(ann, 'copied')
  await resolveThree(copy.root, 'a.txt')
  copy.write({ 'b.txt': copy.text('a.txt')!, 'a.txt': 'his and hers\n' })
  expect(await settleSuperposition(copy.root, [], 'file')).toMatchObject({ ok: true, open: 0 })
  expect([copy.saved('a.txt'), ...texts(copy, 'b.txt')]).toEqual(['his and hers\n', null])
})

test('marked lines go when others have settled the clash, and keep what was written among them', async () => {
  const copy = clashingCopy(ann, 'settled elsewhere')
  const { paths } = readSuperposed(copy.root)
  const settledByOthers = async () => {
    writeSuperposed(copy.root, { v: 1, paths: {} })
    await restoreSwaps(copy.root)
    writeSuperposed(copy.root, { v: 1, paths })
  }
  await resolveThree(copy.root, 'a.txt')
  await settledByOthers()
  expect(texts(copy, 'a.txt', 'a.txt~branch', 'a~kept.txt')).toEqual(['his\n', null, null])
  await resolveThree(copy.root, 'a.txt')
  copy.write({ 'a.txt': `${copy.text('a.txt')}mine\n` })
  await settledByOthers()
  expect(texts(copy, 'a.txt', 'a~kept.txt')).toEqual(['his\n', expect.stringContaining('mine\n')])
  await resolveThree(copy.root, 'a.txt')
  renameSync(join(copy.root, 'a.txt'), join(copy.root, 'b.txt'))
  await settledByOthers()
  expect(texts(copy, 'a.txt', 'b.txt')).toEqual(['his\n', null])
})

test('a view of a shown version merges it, and the version keeps its own text', async () => {
  const copy = clashingCopy(ann, 'shown')
  await swapSuperposition(copy.root, 'a.txt')
  copy.write({ 'a.txt': 'hers, edited\n' })
  expect(await resolveThree(copy.root, 'a.txt')).toMatchObject({ ok: true, merged: true, branchFrom: 'tip' })
  expect(texts(copy, ASIDE, 'a.txt~branch', 'a.txt~ann')).toEqual(['hers, edited\n', 'his\n', 'hers, edited\n'])
  expect(await swapSuperposition(copy.root, 'a.txt')).toMatchObject({ error: expect.stringMatching(/^settle first/) })
})

test('what is typed while a three-way view is made stays at the path', async () => {
  const copy = clashingCopy(ann, 'typed-view')
  await typeMeanwhile(copy, 'a.txt')
  expect(await resolveThree(copy.root, 'a.txt')).toEqual({ ok: false, error: 'a.txt was edited just now: ask again' })
  expect(copy.text('a.txt')).toBe('typed meanwhile')
})

test.each([
  ['the kept version', false, ['hers\n', 'typed meanwhile']],
  ['the version shown', true, ['typed meanwhile', null]],
])('what is typed into %s while its clash is settled is not lost', async (_, isShown, texts) => {
  const copy = clashingCopy(ann, isShown ? 'typed-shown' : 'typed-kept')
  if (isShown) await swapSuperposition(copy.root, 'a.txt')
  await typeMeanwhile(copy, 'a.txt')
  expect(await settleSuperposition(copy.root, ['a.txt'], 'other')).toMatchObject({ ok: true })
  expect(['a.txt', 'a~kept.txt'].map(copy.text)).toEqual(texts)
})
