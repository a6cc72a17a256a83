import { expect, test } from 'vitest'
import { pickMarkerSide, wholeFileConflict } from './conflict-markers.ts'

const BLOCK = '<<<<<<< here\r\nmine\r\n||||||| base\nold\n=======\r\ntheirs\n>>>>>>> there\n'

test.each([
  ['one block', `a\n${BLOCK}b`, 'a\nmine\r\nb', 'a\ntheirs\nb'],
  ['two blocks, the last at the end', `${BLOCK}x\n${BLOCK.trimEnd()}`, 'mine\r\nx\nmine\r\n', 'theirs\nx\ntheirs\n'],
  ['a block that never ends', `${BLOCK}<<<<<<< again\n`, 'mine\r\n<<<<<<< again\n', 'theirs\n<<<<<<< again\n'],
  ['a heading underlined with "="', 'Title\n=======\n', null, null],
])('marked lines give way to a side: %s', (_, text, mine, theirs) => {
  expect([pickMarkerSide(text, 'mine'), pickMarkerSide(text, 'theirs')]).toEqual([mine, theirs])
})

test('a text that is one marked block is told from one that holds some', () => {
  expect([BLOCK, `${BLOCK}\n`, BLOCK + BLOCK, `a\n${BLOCK}`, ''].map(wholeFileConflict)).toEqual([
    true,
    false,
    false,
    false,
    false,
  ])
})
