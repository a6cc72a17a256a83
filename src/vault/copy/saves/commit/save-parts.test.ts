import { expect, test, vi } from 'vitest'
import { become, newPerson } from '../../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../../test/support/real-copy.ts'

vi.hoisted(() => Object.assign(process.env, { VELLORAN_FILES_PER_SAVE: '3', VELLORAN_BYTES_PER_SAVE: '1000' }))

import { stageAll } from '../../../engine/stage.ts'
import { addToTree, commitMaybeInParts, planSaveParts, treeOf } from './save-parts.ts'

const ann = newPerson('Ann')
become(ann)
Object.assign(process.env, RESIDENT_ENGINE)

test('whole folders go into a part where they fit, single files where they do not', () => {
  const tree = treeOf(['a/1', 'a/2', 'big/1', 'big/2', 'big/3', 'big/4', 'a.txt', 'z/deep/1'])
  expect(planSaveParts(tree, 3)).toEqual([
    ['a.txt', 'a'],
    ['big/1', 'big/2', 'big/3'],
    ['big/4', 'z'],
  ])
})

test('a file that is too large for a part stands alone', () => {
  const tree = treeOf([])
  for (const [path, size] of [
    ['a', 1],
    ['b/movie', 99],
    ['c', 1],
    ['d', 1],
  ] as const)
    addToTree(tree, path, size)
  expect(planSaveParts(tree, 10, 5)).toEqual([['a'], ['b/movie'], ['c', 'd']])
})

test('a very large save is made in parts, and the rest takes what is deleted', async () => {
  const copy = realCopy(ann, 'parts')
  copy.save('first', { 'old.txt': 'old' })
  copy.write({ 'old.txt': null, 'a/1': '1', 'a/2': '2', 'b/1': '3', 'b/2': '4', 'c.txt': 'c' })
  const told: string[] = []
  const run = await commitMaybeInParts(copy.root, 'much', (await stageAll(copy.root)).files, (part, of) =>
    told.push(`${part} of ${of}`),
  )
  expect(run).toMatchObject({ ok: true, parts: 3 })
  expect(told).toEqual(['1 of 2', '2 of 2'])
  const messages = [...copy.kelm('--json', 'history', '9').matchAll(/"data":"(much[^"]*)"/g)].map(found => found[1])
  expect(messages).toEqual(['much (the rest)', 'much (part 2 of 2)', 'much (part 1 of 2)'])
  expect(['old.txt', 'a/2', 'c.txt'].map(copy.saved)).toEqual([null, '2', 'c'])
})
