import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { duringFlush } from '../../../../../test/support/meanwhile.ts'
import { become, newPerson } from '../../../../../test/support/person.ts'
import { RESIDENT_ENGINE, type RealCopy, realCopy } from '../../../../../test/support/real-copy.ts'
import { tempFolder } from '../../../../../test/support/temp-folder.ts'
import { diffBlocks } from '../../../read-verbs.ts'
import { saveNow } from '../asked-saves.ts'
import { saveChangesWhileAway } from '../automatic-saves.ts'
import { commitPaths } from '../commit-paths.ts'
import { putBackWhole, restorePartialBackups, takeAway } from './files-in-part.ts'
import { stagePick } from './stage-blocks.ts'
import { readPick } from './staging-list.ts'

vi.mock('../../../../base/flush-to-disk.ts', { spy: true })
vi.mock('node:fs', async original => {
  const real = await original<typeof import('node:fs')>()
  return { ...real, readdirSync: vi.fn(real.readdirSync) }
})

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

const LINES = Array.from({ length: 20 }, (_, index) => `line ${index + 1}\n`)
const WHOLE = LINES.with(1, 'two\n').with(9, 'ten\n').with(18, 'nineteen\n').join('')

const onDisk = (copy: RealCopy, path: string) => readFileSync(join(copy.root, path), 'utf8')

/** A copy with one text changed in three places, two of which are staged. */
async function stagedInPart(name: string, path = 'text.md') {
  const copy = realCopy(ann, name)
  copy.save('first', { [path]: LINES.join(''), 'other.md': 'o' })
  copy.write({ [path]: WHOLE, 'other.md': 'changed' })
  const listing = await diffBlocks(copy.root, [path.toUpperCase()])
  const ids = listing.files[0]?.blocks.map(block => block.id) ?? []
  const staged = await stagePick(copy.root, { [path]: ids.slice(0, 2) })
  return { copy, ids, staged }
}

test('a text that a program went on with while it left what is shared is in no later save either', async () => {
  const copy = realCopy(ann, 'written on')
  copy.save('first', { 'app.log': 'one', '.quarnignore': '/app.log\n' })
  takeAway(copy.root, ['app.log'])
  copy.write({ 'app.log': 'two', 'b.md': 'b' })
  putBackWhole(copy.root)
  expect(await saveNow(copy.root)).toMatchObject({ saved: true })
  const beside = 'app.log.before-partial-save'
  expect([onDisk(copy, 'app.log'), onDisk(copy, beside), copy.saved(beside)]).toEqual(['two', 'one', null])
})

test('what is written to a file while it comes back from a save that left it out stays', async () => {
  const copy = realCopy(ann, 'written last')
  copy.save('first', { 'app.log': 'one', '.quarnignore': '/app.log\n' })
  takeAway(copy.root, ['app.log'])
  duringFlush('velloran-partial', () => copy.write({ 'app.log': 'two' }))
  putBackWhole(copy.root)
  expect([onDisk(copy, 'app.log'), onDisk(copy, 'app.log.before-partial-save')]).toEqual(['two', 'one'])
})

test('texts that a save left out come back later where their folder could not be read', async () => {
  const copy = realCopy(ann, 'unread')
  copy.save('first', { 'app.log': 'one', '.quarnignore': '/app.log\n' })
  takeAway(copy.root, ['app.log'])
  vi.mocked(readdirSync).mockImplementationOnce(() => {
    throw new Error('EMFILE: too many open files')
  })
  putBackWhole(copy.root)
  expect(copy.text('app.log')).toBeNull()
  expect(await restorePartialBackups(copy.root)).toEqual({ restored: ['app.log'], kept: [] })
  expect(copy.text('app.log')).toBe('one')
})

test('of a file staged in part only the chosen blocks are saved, and the folder keeps them all', async () => {
  const path = `${'отчёт'.repeat(20)}/at 9:30.md`
  const { copy, staged } = await stagedInPart('part', path)
  expect(staged).toMatchObject({ ok: true, staged: [{ path, blocks: 2 }], refused: [] })
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: true, staged: 1 })
  expect(copy.saved(path)).toBe(LINES.with(1, 'two\n').with(9, 'ten\n').join(''))
  expect(copy.saved('other.md')).toBe('o')
  expect(onDisk(copy, path)).toBe(WHOLE)
  expect(readPick(copy.root)).toEqual([])
})

test('a file staged in part is staged no more once it was saved by its name', async () => {
  const { copy } = await stagedInPart('named whole')
  expect(await commitPaths(copy.root, ['text.md'])).toMatchObject({ saved: true })
  expect(await saveNow(copy.root)).toMatchObject({ saved: true })
  expect(['text.md', 'other.md'].map(copy.saved)).toEqual([WHOLE, 'changed'])
})

test('a block that was edited since it was staged refuses the save', async () => {
  const { copy, ids } = await stagedInPart('stale')
  copy.write({ 'text.md': WHOLE.replace('ten', 'TEN') })
  const result = await saveNow(copy.root)
  expect(result.error).toBe(
    `text.md: its staged block ${ids[1]} changed since staged: list its blocks and stage them again`,
  )
  expect(onDisk(copy, 'text.md')).toContain('TEN')
})

test('text that is no UTF-8 is staged whole or not at all', async () => {
  const copy = realCopy(ann, 'latin')
  writeFileSync(join(copy.root, 'text.md'), Buffer.from('grüße\n', 'latin1'))
  expect((await diffBlocks(copy.root)).files).toMatchObject([{ path: 'text.md', binary: true }])
  expect((await stagePick(copy.root, { 'text.md': ['00000000'] })).refused).toMatchObject([{ path: 'text.md' }])
})

test('a save in part that was cut short is put back, unless the file was edited since', async () => {
  const copy = realCopy(ann, 'cut')
  const folder = join(copy.root, '.quarn/velloran-partial')
  mkdirSync(folder)
  for (const file of ['docs/a.md', 'docs/b.md']) {
    copy.write({ [file]: 'partial' })
    const backup = join(folder, encodeURIComponent(file))
    writeFileSync(backup, 'whole')
    writeFileSync(`${backup}.partial-sha256`, createHash('sha256').update('partial').digest('hex'))
  }
  copy.write({ 'docs/b.md': 'edited', 'docs/b.md.before-partial-save': 'older' })
  const said = vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(await restorePartialBackups(copy.root)).toEqual({ restored: ['docs/a.md'], kept: ['docs/b.md'] })
  expect(said.mock.lastCall?.[0]).toContain('docs/b.md changed since a save of part of it was cut short')
  const files = ['a.md', 'b.md', 'b.md.before-partial-save', 'b.md-2.before-partial-save']
  expect(files.map(file => onDisk(copy, `docs/${file}`))).toEqual(['whole', 'edited', 'older', 'whole'])
  expect(readdirSync(folder)).toEqual([])
  // The text from before is nobody's but theirs.
  const kept = 'docs/b.md-2.before-partial-save'
  expect(await saveNow(copy.root)).toMatchObject({ saved: true, heldOut: [{ path: kept }] })
  expect(['docs/b.md', kept].map(copy.saved)).toEqual(['edited', null])
  expect(await commitPaths(copy.root, [kept])).toMatchObject({ saved: true })
})

test('a link among the texts of saves in part takes nothing from elsewhere into the project', async () => {
  const { root } = realCopy(ann, 'sent')
  const elsewhere = tempFolder('elsewhere')
  writeFileSync(join(elsewhere, 'taxes.txt'), 'mine')
  symlinkSync(elsewhere, join(root, '.quarn/velloran-partial'))
  expect(await restorePartialBackups(root)).toEqual({ restored: [], kept: [] })
  expect(readdirSync(elsewhere)).toEqual(['taxes.txt'])
})

test('a link beside the text of a save in part that was cut short takes nothing from that', async () => {
  const copy = realCopy(ann, 'link beside')
  const folder = join(copy.root, '.quarn/velloran-partial')
  mkdirSync(folder)
  writeFileSync(join(folder, 'a.md'), 'whole')
  writeFileSync(join(folder, 'a.md.partial-sha256'), 'away')
  symlinkSync(tempFolder('elsewhere'), join(folder, 'b.md'))
  expect(await restorePartialBackups(copy.root)).toEqual({ restored: ['a.md'], kept: [] })
  expect(onDisk(copy, 'a.md')).toBe('whole')
})

test('ticked files are saved whole and alone, whatever a terminal chose and a killed save left staged', async () => {
  const { copy } = await stagedInPart('ticked')
  copy.write({ 'diary.md': 'mine' })
  copy.kelm('stage', 'diary.md')
  expect(await commitPaths(copy.root, [], 'ticked', { ticked: ['text.md', 'gone.md'] })).toMatchObject({ saved: true })
  await saveChangesWhileAway(copy.root)
  expect(['text.md', 'other.md', 'diary.md'].map(copy.saved)).toEqual([WHOLE, 'o', null])
  expect(readPick(copy.root)).toEqual([])
})
