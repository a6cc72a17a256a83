import { readFileSync, renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { folderWith } from '../../../../../test/support/folder-with.ts'
import { duringFlush } from '../../../../../test/support/meanwhile.ts'
import { become, newPerson } from '../../../../../test/support/person.ts'
import { ASIDE, clashingCopy, RESIDENT_ENGINE, type RealCopy } from '../../../../../test/support/real-copy.ts'
import { withHeldFileLock } from '../../../../base/file-lock.ts'
import { sameBytes } from '../../../../base/file-sha256.ts'
import { flushToDiskSync } from '../../../../base/flush-to-disk.ts'
import { isScratch } from '../../files/scratch.ts'
import { savedHere } from '../../files/unsaved-edits.ts'
import { resolveThree } from '../three-way-view.ts'
import { heldOutOfSaves, holdSwapped } from './held-out-of-saves.ts'
import { liftSwaps } from './lift-swaps.ts'
import { showUnmarked } from './shown-version.ts'
import { readSuperposed, writeSuperposed } from './superposition-record.ts'
import { swapSuperposition } from './swap.ts'
import { restoreSwaps, swapOwnAfterTransfer } from './swaps-after-run.ts'
import { readSwaps, writeSwaps } from './swaps-record.ts'

vi.mock('../../files/unsaved-edits.ts', { spy: true })
vi.mock('../../../../base/file-sha256.ts', { spy: true })
vi.mock('../../../../base/flush-to-disk.ts', { spy: true })

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

const texts = (copy: RealCopy, ...paths: string[]) => paths.map(copy.text)

test('a version is shown over saved text only, and never over an edit', async () => {
  const copy = clashingCopy(ann, 'edits')
  copy.write({ 'a.txt': 'his, edited here\n' })
  expect(await swapOwnAfterTransfer(copy.root)).toEqual([])
  expect(await swapSuperposition(copy.root, 'a.txt')).toEqual({
    ok: false,
    error: 'save first: a.txt holds edits that no save has yet',
  })
  expect(texts(copy, 'a.txt')).toEqual(['his, edited here\n'])

  copy.write({ 'a.txt': 'his\n' })
  expect(await swapOwnAfterTransfer(copy.root)).toEqual(['a.txt'])
  expect(texts(copy, 'a.txt')).toEqual(['hers\n'])

  // No save takes both versions between marked lines.
  await resolveThree(copy.root, 'a.txt')
  expect(await swapSuperposition(copy.root, 'a.txt')).toMatchObject({ error: expect.stringMatching(/^settle first/) })
})

test('what is written in a shown version is saved as that version, and the path keeps its own text', async () => {
  const copy = clashingCopy(ann, 'carry')
  await swapSuperposition(copy.root, 'a.txt', { to: 'ann' })
  copy.write({ 'a.txt': 'hers, edited\n' })
  copy.kelm('stage', '.', '--scan')
  await holdSwapped(copy.root)
  copy.kelm('commit', 'edited')
  expect([copy.saved('a.txt'), copy.saved(ASIDE)]).toEqual(['his\n', 'hers, edited\n'])
  expect(await swapSuperposition(copy.root, 'a.txt')).toEqual({ ok: true, here: 'kept' })
  expect(texts(copy, 'a.txt', ASIDE)).toEqual(['his\n', 'hers, edited\n'])
})

test('what is typed in the moment in which the saved text takes the place is kept in the version', async () => {
  const copy = clashingCopy(ann, 'typed')
  await swapSuperposition(copy.root, 'a.txt')
  vi.mocked(sameBytes).mockImplementationOnce(() => {
    copy.write({ 'a.txt': 'hers, and a line more\n' })
    return true
  })
  await liftSwaps(copy.root)
  expect(texts(copy, 'a.txt', ASIDE)).toEqual(['his\n', 'hers, and a line more\n'])
})

test('what an editor saves while versions take turns at a path is kept, also while the disk takes its time', async () => {
  const copy = clashingCopy(ann, 'flushed')
  await swapSuperposition(copy.root, 'a.txt')
  /** Editors write a new file, and give it the name of the old one. */
  const save = (text: string) => {
    copy.write({ 'a.txt.new': text })
    renameSync(join(copy.root, 'a.txt.new'), join(copy.root, 'a.txt'))
  }
  duringFlush('velloran-tmp', () => save('hers, and more\n'))
  const lifted = await liftSwaps(copy.root)
  expect(texts(copy, 'a.txt', ASIDE)).toEqual(['his\n', 'hers, and more\n'])
  duringFlush('velloran-tmp', () => save('his, and more\n'))
  await restoreSwaps(copy.root, lifted)
  expect(texts(copy, 'a.txt', ASIDE)).toEqual(['his, and more\n', 'hers, and more\n'])

  save('his\n')
  await swapSuperposition(copy.root, 'a.txt')
  vi.mocked(sameBytes).mockImplementation(one => {
    // Once this is compared, the saved text has taken its place.
    if (isScratch(one)) save('his, and more\n')
    return true
  })
  const again = await liftSwaps(copy.root)
  vi.mocked(sameBytes).mockReset()
  await restoreSwaps(copy.root, again)
  expect(texts(copy, 'a.txt')).toEqual(['his, and more\n'])
})

test('no version is shown where a link leads out of the project', () => {
  const copy = clashingCopy(ann, 'linked')
  const record = readSuperposed(copy.root)
  record.paths['docs/a.txt'] = record.paths['a.txt']!
  writeSuperposed(copy.root, record)
  writeSwaps(copy.root, { v: 1, paths: { 'docs/a.txt': { at: ASIDE } } })
  const elsewhere = folderWith('elsewhere', { 'a.txt': 'hers\n' })
  symlinkSync(elsewhere, join(copy.root, 'docs'))
  expect(() => showUnmarked(copy.root, [{ from: join(copy.root, 'a.txt'), to: ASIDE }])).toThrow('outside the project')
  expect(readFileSync(join(elsewhere, 'a.txt'), 'utf8')).toBe('hers\n')
})

test('no version is shown or merged while another program has the copy', async () => {
  const copy = clashingCopy(ann, 'held')
  const acts = () => Promise.all([swapSuperposition(copy.root, 'a.txt'), resolveThree(copy.root, 'a.txt')])
  const busy = { ok: false, error: expect.stringMatching(/^busy/) }
  expect(await withHeldFileLock(join(copy.root, '.quarn/velloran-save'), acts, 0)).toEqual([busy, busy])
  expect(texts(copy, 'a.txt')).toEqual(['his\n'])
})

test('around an engine run the saved text is at the path; an edit made meanwhile stays there', async () => {
  const copy = clashingCopy(ann, 'lift')
  await swapSuperposition(copy.root, 'a.txt')
  copy.write({ 'a.txt': 'hers, edited\n' })
  const lifted = await liftSwaps(copy.root)
  expect(texts(copy, 'a.txt', ASIDE)).toEqual(['his\n', 'hers, edited\n'])
  expect(await swapSuperposition(copy.root, 'a.txt')).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^busy/),
  })
  await restoreSwaps(copy.root, lifted)
  expect(texts(copy, 'a.txt')).toEqual(['hers, edited\n'])

  const again = await liftSwaps(copy.root)
  copy.write({ 'a.txt': 'written during the run\n' })
  await restoreSwaps(copy.root, again)
  expect(texts(copy, 'a.txt', ASIDE)).toEqual(['written during the run\n', 'hers, edited\n'])
  expect(await heldOutOfSaves(copy.root)).toEqual([])
})

test('a version that a killed process had lifted is shown again', async () => {
  const copy = clashingCopy(ann, 'killed')
  await swapSuperposition(copy.root, 'a.txt')
  await liftSwaps(copy.root)
  writeSwaps(copy.root, { ...readSwaps(copy.root), lifter: { pid: 2 ** 30, at: Date.now() } })
  await liftSwaps(copy.root)
  expect(readSwaps(copy.root)).toMatchObject({
    paths: { 'a.txt': { at: ASIDE, lifted: true } },
    lifter: { pid: process.pid },
  })
})

test('a version that the person put away stays away, also while its clash is out of sight', async () => {
  const copy = clashingCopy(ann, 'away')
  const run = async () => restoreSwaps(copy.root, await liftSwaps(copy.root))
  expect(await swapOwnAfterTransfer(copy.root)).toEqual(['a.txt'])
  await swapSuperposition(copy.root, 'a.txt', { to: 'kept' })
  await run()
  const record = copy.text('.velloran/superposed')
  copy.write({ '.velloran/superposed': null })
  await run()
  copy.write({ '.velloran/superposed': record })
  await run()
  expect(texts(copy, 'a.txt')).toEqual(['his\n'])

  await swapSuperposition(copy.root, 'a.txt', { to: 'ann' })
  await run()
  expect(texts(copy, 'a.txt')).toEqual(['hers\n'])
})

test.each([
  ['the version before', 'hers\n', 'hers\n'],
  ['the saved text', 'his\n', 'hers\n'],
  ['a third version', 'cy\n', 'cy\n'],
])('killed while versions took turns at a path, %s is saved as nobody else’s', async (_, lies, shown) => {
  const copy = clashingCopy(ann, 'turns')
  const record = readSuperposed(copy.root)
  const aside = '.velloran/versions/a~cy.txt'
  record.paths['a.txt']!.versions.push({ by: 'cy', save: 'c'.repeat(64), at: aside })
  writeSuperposed(copy.root, record)
  copy.save('a third version', { [aside]: 'cy\n' })
  const lifter = { pid: 2 ** 30, at: Date.now() }
  writeSwaps(copy.root, { v: 1, paths: { 'a.txt': { at: ASIDE, lifted: true } }, lifter })
  copy.write({ 'a.txt': lies, 'b.txt': 'b' })
  copy.kelm('stage', '.', '--scan')
  await holdSwapped(copy.root)
  copy.kelm('commit', 'the next one')
  expect([copy.text('a.txt'), copy.saved('a.txt')]).toEqual([shown, 'his\n'])
  expect([ASIDE, aside].map(copy.saved)).toEqual(['hers\n', 'cy\n'])
})

test('an edited copy beside a file is not written again, and stays when its clash is over', async () => {
  const copy = clashingCopy(ann, 'beside')
  const beside = () => swapSuperposition(copy.root, 'a.txt', { beside: true })
  expect(await beside()).toMatchObject({ ok: true, beside: 'a~ann.txt' })
  expect(await beside()).toMatchObject({ ok: true, beside: 'a~ann.txt' })
  copy.write({ 'a~ann.txt': 'with notes\n' })
  expect(await beside()).toMatchObject({ ok: true, beside: 'a~ann-2.txt' })
  expect(await heldOutOfSaves(copy.root)).toEqual(['a~ann.txt', 'a~ann-2.txt'])

  copy.write({ '.velloran/superposed': null })
  await restoreSwaps(copy.root, await liftSwaps(copy.root))
  expect(texts(copy, 'a~ann.txt', 'a~ann-2.txt', 'a~kept.txt')).toEqual([null, null, 'with notes\n'])
  expect(await heldOutOfSaves(copy.root)).toEqual(['a~kept.txt'])
})

test('a copy beside of text that no save has yet stays when its clash is over', async () => {
  const copy = clashingCopy(ann, 'unsaved-beside')
  await swapSuperposition(copy.root, 'a.txt')
  copy.write({ 'a.txt': 'hers, edited\n' })
  await swapSuperposition(copy.root, 'a.txt', { beside: true })
  copy.write({ 'a.txt': 'hers, written anew\n', '.velloran/superposed': null })
  await restoreSwaps(copy.root, await liftSwaps(copy.root))
  expect(texts(copy, 'a~kept.txt', 'a~kept-2.txt').sort()).toEqual(['hers, edited\n', 'hers, written anew\n'])
})

test('the file of a clash that ended elsewhere shows what was settled, and edits made there are kept', async () => {
  const copy = clashingCopy(ann, 'ended')
  await swapSuperposition(copy.root, 'a.txt')
  copy.write({ 'a.txt': 'hers, edited\n', '.velloran/superposed': null })
  await restoreSwaps(copy.root, await liftSwaps(copy.root))
  expect(texts(copy, 'a.txt', 'a~kept.txt')).toEqual(['his\n', 'hers, edited\n'])
})

test('what is typed in the moment in which the settled text takes the place is kept, too', async () => {
  const copy = clashingCopy(ann, 'ended-typed')
  await swapSuperposition(copy.root, 'a.txt')
  copy.write({ '.velloran/superposed': null })
  const lifted = await liftSwaps(copy.root)
  duringFlush('velloran-tmp/kept-', () => copy.write({ 'a.txt': 'typed meanwhile' }))
  await restoreSwaps(copy.root, lifted)
  const files = ['a.txt', 'a~kept.txt', 'a~kept-2.txt']
  expect(texts(copy, ...files)).toEqual(['his\n', 'hers\n', 'typed meanwhile'])
})

test('a path that leaves the project is refused, whatever the record says', async () => {
  const copy = clashingCopy(ann, 'unsafe')
  const record = JSON.parse(texts(copy, '.velloran/superposed')[0]!)
  record.paths['../out.txt'] = record.paths['a.txt']
  copy.write({ '.velloran/superposed': JSON.stringify(record) })
  expect(await swapSuperposition(copy.root, '../out.txt')).toEqual({
    ok: false,
    error:
      '../out.txt is left out of the superposition record: its path holds a ".." part, so it is no safe path of the project and nothing is written or removed for it',
  })
  expect(await swapSuperposition(copy.root, 'a.txt', { to: 'carol' })).toEqual({
    ok: false,
    error: 'no version of a.txt by carol',
  })
})

test('no version is shown in place of a secret file, since what is written there would be shared', async () => {
  const copy = clashingCopy(ann, 'secret')
  const record = copy.text('.velloran/superposed')!
  for (const path of ['.env', 'deploy.key']) {
    copy.write({ '.velloran/superposed': record.replace('"a.txt"', JSON.stringify(path)) })
    expect(await swapSuperposition(copy.root, path)).toMatchObject({ ok: false })
    expect(copy.text(path)).toBeNull()
  }
})

test('what is typed while the saved text is compared is not written over', async () => {
  const copy = clashingCopy(ann, 'typed')
  const real = await vi.importActual<{ savedHere: typeof savedHere }>('../../files/unsaved-edits.ts')
  vi.mocked(savedHere).mockImplementationOnce(async (...asked) => {
    const answer = await real.savedHere(...asked)
    copy.write({ 'a.txt': 'typed meanwhile' })
    return answer
  })
  expect(await swapSuperposition(copy.root, 'a.txt')).toMatchObject({ ok: false })
  expect(texts(copy, 'a.txt')).toEqual(['typed meanwhile'])
})

test('what was typed just before another text takes the place of a shown version outlasts whoever is killed right then', async () => {
  const copy = clashingCopy(ann, 'killed')
  await swapSuperposition(copy.root, 'a.txt', { to: 'ann' })
  const killed = () => {
    throw new Error('killed')
  }
  duringFlush('velloran-tmp/kept-', () => {
    copy.write({ 'a.txt': 'typed meanwhile' })
    vi.mocked(flushToDiskSync).mockImplementation(killed)
  })
  await liftSwaps(copy.root)
  vi.mocked(flushToDiskSync).mockReset()
  expect(texts(copy, 'a.txt', ASIDE)).toContain('typed meanwhile')
})
