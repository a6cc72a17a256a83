/*
 * Changes which part of a project lies in a real copy, and checks what happens to files on disk,
 * above all to edits that no save holds. Narrowing writes new rules and leaves the files, pruning
 * then deletes what can be had again, and widening brings files back and sets aside what is in
 * their way. Many tests therefore narrow and prune first, to start from a copy that lacks files
 * the project has. The copy is a shared variable that is made anew before each test.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, type RealCopy, realCopy } from '../../../../test/support/real-copy.ts'
import { partialDownloads } from '../../downloads/partial-downloads.ts'
import { setViewRules, viewRulesOf } from '../../history/view-rules-file.ts'
import { diskHashes } from '../files/file-hashes.ts'
import { saveNow } from '../saves/asked-saves.ts'
import { changeView } from './change-view.ts'
import { getPaths } from './get-paths.ts'
import { readNarrowed } from './narrowed.ts'
import { pruneOutOfView } from './prune-out-of-view.ts'
import { type SparseOptions, sparseSet } from './sparse-set.ts'
import { viewDrift } from './view-drift.ts'

// The spy leaves the real hashing in place and lets a single test step in around it.
vi.mock('../files/file-hashes.ts', { spy: true })

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, VELLORAN_MIN_FREE_BYTES: '0' } })

let copy: RealCopy
const has = (path: string) => existsSync(join(copy.root, path))
const textOf = (path: string) => readFileSync(join(copy.root, path), 'utf8')

// The names are chosen to be awkward: brackets that a pattern would read as a set of letters, a
// file without an extension, and a name with a colon that ends in a space.
beforeEach(() => {
  copy = realCopy(ann)
  copy.save('first', {
    'art/a.psd': 'art',
    'docs/d.txt': 'doc',
    'docs/old/o.txt': 'old',
    'app/[slug].tsx': 'page',
    LICENSE: 'free',
    'odd: name. ': 'odd',
  })
})

test('narrowing leaves files on disk, and pruning deletes what a save holds', async () => {
  // `made.tmp` and `.env` are both ignored, but pruning tells them apart: the first is deleted,
  // the second is listed as unsaved and stays.
  copy.write({
    'art/a.psd': 'edited',
    'art/b.psd': 'never saved',
    'art/made.tmp': 'made',
    '.quarnignore': '*.tmp\n.env',
  })
  copy.write({ 'art/.env': 'secret' })
  // `license` beside the saved `LICENSE` needs a disk that tells letter case apart. Pruning then
  // keeps both, though `LICENSE` itself is unchanged.
  copy.write({ 'odd: name. ': 'edited', license: 'own' })
  // A folder with a `.quarn` of its own is listed as a whole and stays when the rest of `app`
  // goes.
  mkdirSync(join(copy.root, 'app/other/.quarn'), { recursive: true })
  // A rule names what is left out and `!` takes it back in, so these two keep `docs` alone.
  expect(await changeView(copy.root, ['**', '!/docs/'])).toEqual({
    ok: true,
    widened: false,
    unsavedLeaving: ['art/a.psd', 'art/b.psd', 'license', 'odd: name. '],
  })
  expect(textOf('art/a.psd')).toBe('edited')
  expect(readNarrowed(copy.root)).toHaveLength(1)
  expect(viewDrift(copy.root).stillOnDisk).toEqual(['LICENSE', 'app', 'art', 'license', 'odd: name. '])
  const unsaved = ['LICENSE', 'app/other', 'art/.env', 'art/a.psd', 'art/b.psd', 'license', 'odd: name. ']
  // Without the second argument pruning only tells what it would do, which is why the page is
  // still there afterwards.
  const asked = await pruneOutOfView(copy.root)
  expect(asked).toMatchObject({ deleted: false, unsaved })
  // Of the four files in `art` only `made.tmp` may go, hence one file of 4 bytes.
  expect(asked.entries.find(({ name }) => name === 'art')).toMatchObject({ bytes: 'made'.length, files: 1 })
  expect(has('app/[slug].tsx')).toBe(true)
  expect(await pruneOutOfView(copy.root, true)).toMatchObject({ deleted: true, failed: [], unsaved })
  expect(readdirSync(copy.root).filter(name => !name.startsWith('.'))).toEqual([
    'LICENSE',
    'app',
    'art',
    'docs',
    'license',
    'odd: name. ',
  ])
  expect(readdirSync(join(copy.root, 'art'))).toEqual(['.env', 'a.psd', 'b.psd'])
  expect(readdirSync(join(copy.root, 'app'))).toEqual(['other'])
})

test('a file whose name differs from a saved one in letter case alone, and a link, are no saved files', async () => {
  await changeView(copy.root, ['**', '!/docs/'])
  await pruneOutOfView(copy.root, true)
  copy.write({ 'art/A.psd': 'never saved' })
  // The link leads nowhere, so it has to be judged as a link and not by what it points to.
  symlinkSync('nowhere', join(copy.root, 'art/link'))
  expect(await pruneOutOfView(copy.root, true)).toMatchObject({ unsaved: ['art/A.psd', 'art/link'] })
  expect(readdirSync(join(copy.root, 'art'))).toEqual(['A.psd', 'link'])
})

test('widening brings files back, keeps what was edited in their place, and sets aside what others changed, too', async () => {
  await changeView(copy.root, ['**', '!/docs/'])
  await pruneOutOfView(copy.root, true)
  const view = viewRulesOf(copy.root).rules
  // With the rules lifted, the copy can make a save that stands for somebody else's work. Files
  // pruned before must be back first, or the save would record them as deleted; `art/a.psd` and
  // the odd name return with their old text, so that only the page differs.
  setViewRules(copy.root, [])
  copy.kelm('reset', 'LICENSE', 'app')
  copy.save('a new page', { 'app/[slug].tsx': 'their page', 'art/a.psd': 'art', 'odd: name. ': 'odd' })
  setViewRules(copy.root, view)
  copy.write({ 'art/a.psd': 'my own', 'odd: name. ': 'mine', 'app/[slug].tsx': 'my page' })
  const change = await changeView(copy.root, [])
  expect(change).toMatchObject({
    ok: true,
    widened: true,
    setAside: { files: ['app/[slug].tsx'] },
  })
  // The project's text of the first two has not changed since the narrowing, so the edits stay in
  // place. The page has changed, so the project's text takes the place and the edit goes to the
  // folder set aside.
  expect(['art/a.psd', 'odd: name. ', 'app/[slug].tsx'].map(textOf)).toEqual(['my own', 'mine', 'their page'])
  expect(has('LICENSE')).toBe(true)
  const folder = (change.ok && change.setAside?.folder) || ''
  expect(readFileSync(join(folder, 'app/[slug].tsx'), 'utf8')).toBe('my page')
  expect(partialDownloads().map(entry => entry.path)).toContain(folder)
  expect(readNarrowed(copy.root)).toEqual([])
})

test('a file out of view gives way to a folder that others made of its name', async () => {
  await changeView(copy.root, ['**', '!/docs/'])
  const view = viewRulesOf(copy.root).rules
  setViewRules(copy.root, [])
  // It takes two saves because the file must be gone before a folder can have its name.
  copy.save('free in a folder', { LICENSE: null })
  copy.save('free in a folder', { 'LICENSE/free': 'free' })
  setViewRules(copy.root, view)
  copy.write({ LICENSE: null })
  copy.write({ LICENSE: 'my own' })
  expect(await changeView(copy.root, [])).toMatchObject({ ok: true, setAside: { files: ['LICENSE'] } })
  expect(textOf('LICENSE/free')).toBe('free')
})

test.each(['before', 'after'])(
  'what is typed %s a file that came into view was compared is not replaced by the edit from before',
  async when => {
    await changeView(copy.root, ['**', '!/docs/'])
    copy.write({ 'art/a.psd': 'my own' })
    const real = await vi.importActual<{ diskHashes: typeof diskHashes }>('../files/file-hashes.ts')
    // Typing waits until the file reads `art`, which means that the edit has been set aside and
    // the project's file put in its place. Typing sooner would only alter the edit that is to be
    // set aside.
    const type = () => textOf('art/a.psd') === 'art' && copy.write({ 'art/a.psd': 'typed meanwhile' })
    vi.mocked(diskHashes).mockImplementation(async (...asked) => {
      if (when === 'before') type()
      const answer = await real.diskHashes(...asked)
      if (when === 'after') type()
      return answer
    })
    // Both texts must survive: the older edit in the folder set aside, the newer one in the file.
    expect(await changeView(copy.root, [])).toMatchObject({ ok: true, setAside: { files: ['art/a.psd'] } })
    expect(textOf('art/a.psd')).toBe('typed meanwhile')
    // The spy is shared with the tests that follow, so the real hashing has to be put back.
    vi.mocked(diskHashes).mockImplementation(real.diskHashes)
  },
)

test('a file left by a narrowing and removed in the project since is set aside before anything is asked', async () => {
  await changeView(copy.root, ['**', '!/docs/'])
  const view = viewRulesOf(copy.root).rules
  setViewRules(copy.root, [])
  copy.save('no more art', { art: null })
  setViewRules(copy.root, view)
  copy.write({ 'art/a.psd': 'art', 'art/mine.txt': 'mine' })
  // `art/a.psd` was once saved and is gone from the project, so it would look like a new file once
  // `art` is in view. `art/mine.txt` was never part of the project and stays where it is.
  expect(await changeView(copy.root, ['**', '!/docs/', '!/art/'])).toMatchObject({
    ok: true,
    setAside: { files: ['art/a.psd'] },
  })
  expect(has('art/a.psd')).toBe(false)
  expect(has('art/mine.txt')).toBe(true)
})

test('what a pattern left out and lies here still is deleted once it is back in view and goes', async () => {
  await changeView(copy.root, ['*.psd'])
  copy.save('second', { LICENSE: 'freer' })
  // The new rule no longer leaves out `.psd` files, so the file that stayed on disk is in view
  // again, and removing it counts as a deletion that the next save must record.
  await changeView(copy.root, ['*.md'])
  copy.write({ 'art/a.psd': null })
  copy.save('no more art')
  expect(copy.saved('art/a.psd')).toBeNull()
})

test('a change both ways keeps what both views keep on the way', async () => {
  await changeView(copy.root, ['**', '!/docs/'])
  await pruneOutOfView(copy.root, true)
  // `widened` is null when a change goes both ways: `docs` leaves the view and `art` enters it.
  // The one file written is `art/a.psd`.
  expect(await changeView(copy.root, ['**', '!/art/'])).toMatchObject({ ok: true, widened: null, written: 1 })
  expect(has('art/a.psd')).toBe(true)
  expect(viewRulesOf(copy.root).paths).toEqual(['art'])
})

test('a download over the limit changes nothing and puts everything back', async () => {
  await changeView(copy.root, ['**', '!/docs/'])
  await pruneOutOfView(copy.root, true)
  copy.write({ 'art/a.psd': 'my own' })
  // One free byte is less than the 4 bytes of `LICENSE` alone, so the download is refused, and
  // `yes` does not get past that.
  process.env.VELLORAN_FREE_BYTES = '1'
  try {
    expect(await changeView(copy.root, [], { yes: true })).toMatchObject({ ok: false, code: 'no_room' })
  } finally {
    delete process.env.VELLORAN_FREE_BYTES
  }
  // The refusal comes after the edit may have been moved out of the way, so the edit, the missing
  // files and the old rules are all checked.
  expect(textOf('art/a.psd')).toBe('my own')
  expect(has('LICENSE')).toBe(false)
  expect(viewRulesOf(copy.root).paths).toEqual(['docs'])
})

test('a file saved again while it is set aside is not written over', async () => {
  await changeView(copy.root, ['**', '!/docs/'])
  await pruneOutOfView(copy.root, true)
  copy.write({ 'art/a.psd': 'my own' })
  process.env.VELLORAN_FREE_BYTES = '1'
  try {
    const change = changeView(copy.root, [])
    // The change is left running until it has moved the edit away. Giving way with `setImmediate`
    // lets its file work go on between two looks.
    while (has('art/a.psd')) await new Promise(resolve => setImmediate(resolve))
    const aside = partialDownloads().at(-1)
    copy.write({ 'art/a.psd': 'newer' })
    // The place is taken by the newer text, so the older one cannot go back there. It stays in the
    // folder, and the error has to name that folder for the person to find it.
    expect(await change).toMatchObject({ ok: false, error: expect.stringContaining(aside!.path) })
    expect(textOf('art/a.psd')).toBe('newer')
    expect(aside?.files).toEqual(['art/a.psd'])
    expect(readFileSync(join(aside!.path, 'art/a.psd'), 'utf8')).toBe('my own')
  } finally {
    delete process.env.VELLORAN_FREE_BYTES
  }
})

test('staged files hold a change of view up', async () => {
  copy.write({ 'docs/d.txt': 'more' })
  copy.kelm('stage', 'docs/d.txt')
  expect(await changeView(copy.root, ['**', '!/docs/'])).toMatchObject({ ok: false, code: 'staged' })
})

test('names are kept as they stand: without an extension, and with characters of patterns', async () => {
  expect(await sparseSet(copy.root, { mode: 'keep', set: ['LICENSE', 'docs'] })).toMatchObject({
    ok: true,
    mode: 'keep',
    paths: ['LICENSE', 'docs'],
    unmatched: [],
  })
  await pruneOutOfView(copy.root, true)
  expect(has('LICENSE')).toBe(true)
  // The brackets must be taken literally: read as a pattern, `[slug]` would stand for a single
  // letter and miss the file.
  expect(await getPaths(copy.root, ['app/[slug].tsx', 'nothing.txt'])).toMatchObject({
    ok: true,
    fetched: ['app/[slug].tsx'],
    missing: ['nothing.txt'],
  })
  const listed = viewRulesOf(copy.root).entries.map(({ path, inView }) => ({ path, inView }))
  const entries = [...listed, { path: 'art', inView: true }]
  // `LICENSE`, `docs` and the page are here already, so adding `art` writes one file.
  expect(await sparseSet(copy.root, { mode: 'keep', entries })).toMatchObject({ ok: true, widened: true, written: 1 })
  expect(viewDrift(copy.root).stillOnDisk).toEqual([])
  await sparseSet(copy.root, { mode: 'keep', set: ['docs'] })
  await pruneOutOfView(copy.root, true)
  expect(await sparseSet(copy.root, { mode: 'keep', set: ['docs', 'app/[slug].tsx', 'art/*.psd'] })).toMatchObject({
    written: 2,
  })
  expect(await sparseSet(copy.root, { remove: ['app/[slug].tsx'] })).toMatchObject({
    ok: true,
    paths: ['docs', 'art/*.psd'],
  })
})

test('a path in view is fetched when it is gone and left alone when it is changed', async () => {
  copy.write({ 'docs/d.txt': null, 'art/a.psd': 'edited' })
  // `LICENSE` is here and unchanged, so it appears in none of the three lists. Asking for `art`
  // must not put the saved text over the edit.
  expect(await getPaths(copy.root, ['docs/d.txt', 'art', 'LICENSE', 'never.txt'])).toMatchObject({
    ok: true,
    fetched: ['docs/d.txt'],
    kept: ['art'],
    missing: ['never.txt'],
    written: 1,
  })
  expect(textOf('docs/d.txt')).toBe('doc')
  expect(textOf('art/a.psd')).toBe('edited')
})

test('changes asked for at once all hold', async () => {
  await changeView(copy.root, ['**'])
  await pruneOutOfView(copy.root, true)
  // Both requests start from the same empty view. If each wrote back the rules it had read at the
  // start, the later one would drop the other's path.
  const got = await Promise.all([getPaths(copy.root, ['art']), getPaths(copy.root, ['LICENSE'])])
  expect(got.map(({ ok }) => ok)).toEqual([true, true])
  expect(viewRulesOf(copy.root).paths.toSorted()).toEqual(['LICENSE', 'art'])
})

test('rules written by hand are not replaced by a list, only added to', async () => {
  // As PowerShell writes it.
  writeFileSync(join(copy.root, '.quarn/view'), '\uFEFF**\r\n!/docs/\r\n!*.psd\r\n', 'utf16le')
  expect(await sparseSet(copy.root, { mode: 'keep', set: ['art'] })).toMatchObject({ ok: false, code: 'hand_written' })
  expect(await sparseSet(copy.root, { add: ['art'] })).toMatchObject({ ok: true, mode: 'keep' })
  // The byte order mark and the line ends are gone from the rules as read, and the added path
  // stands last, after the person's own lines in their order.
  expect(viewRulesOf(copy.root).rules).toEqual(['**', '!/docs/', '!*.psd', '!/art/'])
})

test('a change that does not say which list it is about is refused', async () => {
  const codes = []
  // A fresh copy has no rules that would tell whether a list names what to keep or what to leave
  // out, so `set` and `add` need a mode here. `whole` leaves nothing to list and contradicts
  // `set`.
  for (const options of [{}, { set: ['a'] }, { add: ['a'] }, { mode: 'whole', set: ['a'] }] as SparseOptions[]) {
    const answer = await sparseSet(copy.root, options)
    codes.push(!answer.ok && answer.code)
  }
  expect(codes).toEqual(['usage', 'mode_needed', 'mode_needed', 'usage'])
})

test('a new file without an ending, and a new folder with one, are saved once they are taken in', async () => {
  expect(await sparseSet(copy.root, { mode: 'keep', set: ['docs'] })).toMatchObject({ ok: true })
  // Neither name shows what it is: `NOTES` could be a folder and `v1.2` a file. All three lie
  // outside the view of `docs` until they are taken in, by `getPaths` or by `add`.
  copy.write({ NOTES: 'n', 'v1.2/c.txt': 'c', TODO: 't' })
  expect(await getPaths(copy.root, ['NOTES', 'v1.2'])).toMatchObject({ ok: true })
  expect(await sparseSet(copy.root, { add: ['TODO'] })).toMatchObject({ ok: true })
  expect(await saveNow(copy.root)).toMatchObject({ saved: true })
  expect(['NOTES', 'v1.2/c.txt', 'TODO'].map(copy.saved)).toEqual(['n', 'c', 't'])
})
