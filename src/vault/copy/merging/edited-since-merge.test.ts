import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { editedSinceMerge } from './edited-since-merge.ts'

test('what a merge marked in a text of megabytes is no edit, and one line more is', async () => {
  const root = tempFolder('copy')
  const side = (name: string) => {
    const file = join(root, name)
    const text = Array.from({ length: 60_000 }, (_, n) => `${name}: line ${n} of a text that is long enough\n`).join('')
    writeFileSync(file, text)
    return { file, text }
  }
  const [here, other, base] = [side('here'), side('other'), side('base')]
  const marked = `<<<<<<< mine\n${here.text}||||||| base\n${base.text}=======\n${other.text}>>>>>>> theirs\n`
  const clash = { path: 'a.txt', here: here.file, other: other.file, base: base.file }
  writeFileSync(join(root, 'a.txt'), marked)
  expect(await editedSinceMerge(root, clash)).toBe(false)
  writeFileSync(join(root, 'a.txt'), `${marked}mine\n`)
  expect(await editedSinceMerge(root, clash)).toBe(true)
})
