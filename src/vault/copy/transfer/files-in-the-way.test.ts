/*
 * Checks which words refuse a move that would write over what lies in the copy: clear it away, or
 * save first.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { ASIDE, clashingCopy, realCopy } from '../../../../test/support/real-copy.ts'
import { saveFirstWords } from './files-in-the-way.ts'

const ann = newPerson('Ann')
become(ann)

test('nobody is told to save what no save can hold', async () => {
  const copy = realCopy(ann)
  copy.save('first', { 'docs/a.txt': 'a' })
  copy.write({ '.quarnignore': '/mine.txt\n', 'mine.txt': 'mine' })
  // The path asked about lies below this link, yet the words name the link, since that is what has
  // to go.
  symlinkSync('elsewhere', join(copy.root, 'docs', 'more'))
  const words = (path: string) => saveFirstWords(copy.root, [path])
  expect(await words('docs/more/a.txt')).toMatch(/out of the way first: docs\/more\. /)
  expect(await words('mine.txt')).toMatch(/out of the way first: mine\.txt\. /)
  expect(await words('docs/a.txt')).toMatch(/^save first: /)
})

test('the version shown at a path is called by that path', async () => {
  const { root } = clashingCopy(ann, 'shown')
  // ASIDE is where the version shown at a.txt lies, so the words must map it back.
  expect(await saveFirstWords(root, [ASIDE, 'b.txt'])).toMatch(/^save first: .* changes to a\.txt, b\.txt, which/)
})
