import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { saveNow } from './save-cycle.ts'

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

test('a copy gone back to an older save is saved as it is, over the newest save of its branch', async () => {
  const copy = realCopy(ann, 'behind')
  const first = copy.save('first', { 'a.md': 'old', 'b.md': 'b', 'gone.md': 'g' })
  copy.save('second', { 'a.md': 'new', 'gone.md': null, 'added.md': 'x' })
  copy.kelm('sync', first, '--reset')
  copy.write({ 'b.md': 'edited' })
  console.log(await saveNow(copy.root))
  expect(['a.md', 'b.md', 'gone.md', 'added.md'].map(copy.saved)).toEqual(['old', 'edited', 'g', null])
  expect(readFileSync(join(copy.root, 'a.md'), 'utf8')).toBe('old')
})
