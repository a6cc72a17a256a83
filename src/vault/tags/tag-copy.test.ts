import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { changeCopy, emptyCopy, forgetCopy, readCopy, readSaves } from './tag-copy.ts'

test('another process reads the tags that this one kept, those of saves also by themselves', () => {
  const root = tempFolder()
  mkdirSync(join(root, '.quarn'))
  const copy = {
    ...emptyCopy(),
    files: [{ id: 'a', path: 'a.txt', tags: ['done'] }],
    folders: [{ path: 'src', tags: ['ours'] }],
    saves: [{ save: 'b', tags: ['tested'] }],
    here: { revision: 'b', version: 1, local: { a: 'moved.txt' } },
  }
  changeCopy(root, () => copy)
  // What this process remembers would hide what it wrote.
  forgetCopy(root)
  expect(readSaves(root)).toMatchObject({ saves: copy.saves })
  expect(readCopy(root)).toEqual(copy)
})
