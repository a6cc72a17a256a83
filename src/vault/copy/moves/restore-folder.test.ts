import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { restoreFolder } from './restore-folder.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, VELLORAN_MIN_FREE_BYTES: '0' } })

test('a folder comes back whole, also over what was edited in it, which goes aside', async () => {
  const copy = realCopy(ann)
  const first = copy.save('first', { 'd/a.txt': 'a1', 'd/b.txt': 'b1', 'c.txt': 'c1' })
  copy.save('second', { 'd/a.txt': 'a2', 'c.txt': 'c2' })
  copy.write({ 'd/b.txt': 'edited' })
  const restored = await restoreFolder(copy.root, 'd', first)
  expect(restored).toMatchObject({ ok: true, taken: ['d/a.txt', 'd/b.txt'], setAside: { files: ['d/b.txt'] } })
  expect(['d/a.txt', 'd/b.txt', 'c.txt'].map(copy.text)).toEqual(['a1', 'b1', 'c2'])
  expect(readFileSync(join(restored.setAside!.folder, 'd/b.txt'), 'utf8')).toBe('edited')
  copy.write({ 'd/b.txt': 'edited again' })
  expect(await restoreFolder(copy.root, 'd', '9')).toMatchObject({ ok: false })
  expect(copy.text('d/b.txt')).toBe('edited again')
})

test('a folder stays as it is when a save is named that lacks it', async () => {
  const copy = realCopy(ann, 'newer')
  const first = copy.save('first', { 'c.txt': 'c' })
  copy.save('second', { 'd/a.txt': 'a' })
  expect(await restoreFolder(copy.root, 'd', first)).toMatchObject({ ok: false, error: 'that save has no d' })
  expect(copy.text('d/a.txt')).toBe('a')
})
