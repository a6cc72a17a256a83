/*
 * Pins how marked blocks give way to one side, how a text that is a single block is recognised,
 * and how a merge's marks are told from a person's edits. The first two work on strings, the last
 * on files in a temporary folder.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../../../test/support/temp-folder.ts'
import { editedSinceMerge, pickMarkerSide, wholeFileConflict } from './conflict-markers.ts'

/**
 * Line ends are mixed, so a picked side must keep its own: "mine" with \r\n, "theirs" with \n.
 */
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
  // In the second text the last line is empty instead of a closing marker, hence false.
  expect([BLOCK, `${BLOCK}\n`, BLOCK + BLOCK, `a\n${BLOCK}`, ''].map(wholeFileConflict)).toEqual([
    true,
    false,
    false,
    false,
    false,
  ])
})

test('what a merge marked in a text of megabytes is no edit, and one line more is', async () => {
  const root = tempFolder('copy')
  const side = (name: string) => {
    const file = join(root, name)
    const text = Array.from({ length: 60_000 }, (_, n) => `${name}: line ${n} of a text that is long enough\n`).join('')
    writeFileSync(file, text)
    return { file, text }
  }
  const [here, other, base] = [side('here'), side('other'), side('base')]
  // Each side has about 2.8 million bytes and fits the 8 MiB limit; the three together exceed it,
  // so this file needs the fourfold one.
  const marked = `<<<<<<< mine\n${here.text}||||||| base\n${base.text}=======\n${other.text}>>>>>>> theirs\n`
  const clash = { path: 'a.txt', here: here.file, other: other.file, base: base.file }
  writeFileSync(join(root, 'a.txt'), marked)
  expect(await editedSinceMerge(root, clash)).toBe(false)
  writeFileSync(join(root, 'a.txt'), `${marked}mine\n`)
  expect(await editedSinceMerge(root, clash)).toBe(true)
})
