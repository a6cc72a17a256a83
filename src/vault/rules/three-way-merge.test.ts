/*
 * Checks diff3Merge on small texts: merges that settle by themselves, one conflict with its exact
 * markers, and the cap on edits.
 */
import { expect, test } from 'vitest'
import { diff3Merge } from './three-way-merge.ts'

const labels = { ours: 'mine', base: 'before', theirs: 'ann' }
const base = 'a\nb\nc\nd\ne\n'

test.each([
  ['one side changed', 'a\nB\nc\nd\ne\n', base, 'a\nB\nc\nd\ne\n'],
  ['each changed another place', 'a\nB\nc\nd\ne\n', 'a\nb\nc\nd\ne\nf', 'a\nB\nc\nd\ne\nf'],
  ['both made the same change', 'a\nX\nc\ne\n', 'a\nX\nc\ne\n', 'a\nX\nc\ne\n'],
])('%s: merged without a conflict', async (_, ours, theirs, text) => {
  expect(await diff3Merge(base, ours, theirs, labels)).toEqual({ text, conflicts: 0 })
})

// The texts end without a line break; conflictText adds one, so that each marker starts its own
// line.
test('a place changed in two ways keeps both texts and the one before, between markers', async () => {
  expect(await diff3Merge('a\nb', 'a\nmine', 'a\ntheirs', labels)).toEqual({
    text: 'a\n<<<<<<< mine\nmine\n||||||| before\nb\n=======\ntheirs\n>>>>>>> ann\n',
    conflicts: 1,
  })
})

// Replacing `a` by `b` takes a removal and an addition, two edits against a cap of 1.
test('a side past the cap is not merged', async () => {
  expect(await diff3Merge('a\n', 'b\n', 'a\n', labels, 1)).toBeUndefined()
})
