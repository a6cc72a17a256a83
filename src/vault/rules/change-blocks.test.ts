import { expect, test } from 'vitest'
import { applyBlocks, blocksForLines, blocksOf } from './change-blocks.ts'

const saved = 'one\ntwo\nthree\nfour\nfive\n'
const working = 'one\n2\nthree\nfour\nfive\nsix'

test('blocks name the lines that differ and keep their ids while the text changes elsewhere', async () => {
  const blocks = (await blocksOf(saved, working))?.blocks ?? []
  expect(blocks).toMatchObject([
    { oldStart: 2, oldLines: 1, newStart: 2, newLines: 1, removed: ['two'], added: ['2'] },
    { oldStart: 6, oldLines: 0, newStart: 6, newLines: 1, removed: [], added: ['six'] },
  ])
  const later = (await blocksOf(saved, `zero\n${working}`))?.blocks ?? []
  // The new first line makes a block of its own. An id is hashed from the old position and the
  // text, so the other two keep theirs although they moved down by one.
  expect(later.map(block => block.id).slice(1)).toEqual(blocks.map(block => block.id))
})

test('where dropping and taking a line reach equally far, the dropped line goes first', async () => {
  expect((await blocksOf('a\nb\n', 'b\na\n'))?.blocks).toMatchObject([
    { oldStart: 1, oldLines: 1, newLines: 0 },
    { oldStart: 3, oldLines: 0, newLines: 1 },
  ])
})

test('any choice of blocks gives the saved text with those changes only', async () => {
  const [first, second] = ((await blocksOf(saved, working))?.blocks ?? []).map(block => block.id) as [string, string]
  expect(await applyBlocks(saved, working, [])).toBe(saved)
  expect(await applyBlocks(saved, working, [first])).toBe('one\n2\nthree\nfour\nfive\n')
  expect(await applyBlocks(saved, working, [second])).toBe('one\ntwo\nthree\nfour\nfive\nsix')
  expect(await applyBlocks(saved, working, [first, second])).toBe(working)
})

test('texts further apart than the cap have no blocks', async () => {
  // Replacing three lines counts as six edits, three dropped and three taken: over a cap of 5,
  // within one of 6.
  expect(await blocksOf('a\nb\nc\n', 'x\ny\nz\n', 3, 5)).toBeUndefined()
  expect((await blocksOf('a\nb\nc\n', 'x\ny\nz\n', 3, 6))?.blocks).toHaveLength(1)
})

test.each([
  ['2', [0]],
  ['9-1', [0, 1]],
  [' 6 ,, 3-4', [1]],
  ['10-x', undefined],
])('line ranges "%s" choose the blocks %j', async (ranges, chosen) => {
  // A reversed range is turned round, so 9-1 means 1-9; empty pieces are skipped, and 3-4 meets no
  // block.
  const blocks = (await blocksOf(saved, working))?.blocks ?? []
  expect(blocksForLines(blocks, ranges)).toEqual(chosen?.map(index => blocks[index]?.id))
})
