/*
 * Checks how a copy's position is read from the engine, shared between callers and dropped after a
 * change. The remembered reads and the places last seen are both emptied before each test, so that
 * no answer rests on an earlier one.
 */
import { beforeEach, expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../test/support/real-copy.ts'
import { forgetHistory, positionMemo, resetForTests } from '../engine/copy-memos.ts'
import { resetForTests as forgetPlaces, readPosition, saveCount, vaultPosition } from './position.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE } })
beforeEach(() => {
  resetForTests()
  forgetPlaces()
})

test('a copy without a save has no position, and that is not remembered', async () => {
  const copy = realCopy(ann)
  expect(await readPosition(copy.root)).toBeNull()
  const save = copy.save('first', { 'a.txt': 'a' })
  // Had the null above been remembered, this read could still get it, as one read serves for 2 s.
  expect(await readPosition(copy.root)).toMatchObject({ branchName: 'main', revision: save, tip: save, tipNumber: 1 })
  expect(await vaultPosition('/')).toBeNull()
})

test('a copy gone back to an older save still knows its newest', async () => {
  const copy = realCopy(ann)
  const first = copy.save('first', { 'a.txt': 'a' })
  const second = copy.save('second', { 'a.txt': 'b' })
  copy.kelm('sync', first, '--reset')
  expect(await readPosition(copy.root)).toMatchObject({ revision: first, revisionNumber: 1, tip: second, tipNumber: 2 })
  // The larger of tip 2 and revision 1 counts, so going back lowers nothing.
  expect(await saveCount(copy.root)).toBe(2)
})

test('callers share one read, and one that a change overtook is not kept', async () => {
  const copy = realCopy(ann)
  copy.save('first', { 'a.txt': 'a' })
  const [one, two] = await Promise.all([readPosition(copy.root), readPosition(copy.root)])
  expect(one).toBe(two)
  // Otherwise the next read could be answered from memory, with nothing under way for the change
  // to overtake.
  resetForTests()
  const overtaken = readPosition(copy.root)
  forgetHistory(copy.root)
  await overtaken
  expect(positionMemo.size).toBe(0)
})
