import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { clashingCopy, RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { getFiles } from './get-files-out.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, VELLORAN_MIN_FREE_BYTES: '0' } })

const textIn = (folder: string) => (path: string) => readFileSync(join(folder, path), 'utf8')

test('a folder is got out as a save has it, whatever the copy holds now', async () => {
  const copy = realCopy(ann, 'desk')
  copy.save('first', { 'docs/a.txt': 'a1', 'docs/gone.txt': 'gone', 'docs/b.txt': 'b', 'c.txt': 'c' })
  copy.save('second', { 'docs/a.txt': 'a2', 'docs/gone.txt': null, 'docs/late.txt': 'late' })
  copy.write({ 'docs/a.txt': 'unsaved', 'docs/new.txt': 'new', 'docs/b.txt': null })
  const first = await getFiles(copy.root, { save: '1', only: ['docs/', 'none.txt'] })
  const to = join(ann.home, 'Downloads', 'Velloran', 'desk', '#1')
  expect(first).toMatchObject({ ok: true, to, save: 1, absent: ['none.txt'] })
  expect(first.files).toEqual(['docs/a.txt', 'docs/b.txt', 'docs/gone.txt'])
  expect(textIn(to)('docs/a.txt')).toBe('a1')
  expect(await getFiles(copy.root, { save: '1', only: ['c.txt'] })).toMatchObject({ to: `${to} (2)`, files: ['c.txt'] })
  expect(await getFiles(copy.root, { only: ['docs'] })).toMatchObject({
    save: 2,
    files: ['docs/a.txt', 'docs/b.txt', 'docs/late.txt'],
  })
})

test("a file of the person's own in the destination is never written over", async () => {
  const copy = realCopy(ann)
  copy.save('first', { 'a.txt': 'saved', 'b.txt': 'b' })
  const to = tempFolder('out')
  writeFileSync(join(to, 'a.txt'), 'my own')
  writeFileSync(join(to, 'b.txt'), 'b')
  expect(await getFiles(copy.root, { only: ['a.txt', 'b.txt'], to })).toMatchObject({
    ok: true,
    files: ['a.txt', 'b.txt'],
  })
  expect(readdirSync(to).sort()).toEqual(['a-2.txt', 'a.txt', 'b.txt'])
  expect(['a.txt', 'a-2.txt'].map(textIn(to))).toEqual(['saved', 'my own'])
})

test('every version of a clashing file is got out under its maker', async () => {
  const copy = clashingCopy(ann, 'clash')
  const to = join(tempFolder('out'), 'new')
  const got = { ok: true, files: ['a.txt'], versions: ['a~ann.txt'] }
  expect(await getFiles(copy.root, { only: ['a.txt'], to, versions: true })).toMatchObject(got)
  expect(['a~bob.txt', 'a~ann.txt'].map(textIn(to))).toEqual(['his\n', 'hers\n'])
  const again = { versions: ['a~ann-2.txt'] }
  expect(await getFiles(copy.root, { only: ['a.txt'], to, versions: true })).toMatchObject(again)
})

test.each([
  [{ only: ['', '.'] }, 'nothing_named'],
  [{ only: ['docs/../../x'] }, 'bad_path'],
  [{ only: ['a.txt'], save: '99' }, 'no_save'],
  [{ only: ['none'], to: '/tmp/never-made' }, 'not_in_save'],
] as const)('%j is refused as %s', async (options, code) => {
  const copy = realCopy(ann)
  copy.save('first', { 'a.txt': 'a' })
  expect(await getFiles(copy.root, options)).toMatchObject({ ok: false, code })
  expect(await getFiles(copy.root, { ...options, to: join(copy.root, 'out') })).toMatchObject({ ok: false })
  expect([existsSync('/tmp/never-made'), existsSync(join(copy.root, 'out'))]).toEqual([false, false])
})

test('what others put into the new folder stays when that save has nothing for it', async () => {
  const copy = realCopy(ann, 'others')
  copy.save('first', { 'a.txt': 'a' })
  const to = join(tempFolder('out'), 'new')
  const getting = getFiles(copy.root, { only: ['docs/none'], to })
  await expect.poll(() => existsSync(to), { interval: 1 }).toBe(true)
  writeFileSync(join(to, 'letter.txt'), 'mine')
  expect(await getting).toMatchObject({ code: 'not_in_save' })
  expect(readdirSync(to)).toEqual(['letter.txt'])
})
