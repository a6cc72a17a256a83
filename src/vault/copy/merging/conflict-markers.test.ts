import { expect, test } from 'vitest'
import { clashStatusOf } from './clash-status.ts'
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

test('the status tells the sides of a merge and its clashing files', () => {
  const [here, vault, incoming] = ['a', 'b', 'c'].map(digit => digit.repeat(64))
  const out = `On branch my revision 2 revision 7 -> ${here}
Remote revision 8 -> ${vault}
Pending merge, incoming revision ${incoming}
Changes staged for commit:
A b.txt
Changes in conflict:
M a (M).txt (D)!
D with space.txt (M)
Untracked files:
M no.txt (M)`
  expect(clashStatusOf(out)).toEqual({
    waits: true,
    files: ['a (M).txt', 'with space.txt'],
    here,
    vault,
    incoming,
  })
  const named = `On branch Pending merge revision 7 -> ${here}\nChanges staged for commit:\nM Changes in conflict.txt`
  expect(clashStatusOf(named)).toEqual({ waits: false, files: [], here })
})
