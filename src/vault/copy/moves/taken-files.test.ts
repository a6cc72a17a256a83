import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { realCopy } from '../../../../test/support/real-copy.ts'
import { takeToldNext } from '../../turns/left-behind.ts'
import { noteTaking, putBackTaken } from './taken-files.ts'

test('what was cut short is told only where it had written something', async () => {
  const ann = newPerson('Ann')
  become(ann)
  const copy = realCopy(ann)
  const first = copy.save('first', { 'a.txt': 'a1', 'held.txt': 'h1' })
  const here = copy.save('second', { 'a.txt': 'a2', 'held.txt': 'h2' })
  const cutShort = async () => {
    noteTaking(copy.root, { here, save: first, paths: ['a.txt', 'held.txt'] }).leave()
    await putBackTaken(copy.root)
    return takeToldNext(copy.root)
  }
  expect(await cutShort()).toEqual([])
  copy.write({ 'a.txt': 'a1' })
  expect(await cutShort()).toEqual([expect.stringContaining('took a.txt from another save')])
  expect(copy.text('a.txt')).toBe('a2')
})
