import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { allOrNone, fileStamp, moveInto, writeUnedited } from './put-in-place.ts'
import { tmpIn } from './scratch.ts'

const modeOf = (file: string) => (statSync(file).mode & 0o777).toString(8)

test.each([
  ['a program over a private file', 0o755, 0o600, '700'],
  ['a text over a program', 0o644, 0o775, '664'],
])('%s: who may read it stays, and whether it runs comes along', (_name, incoming, there, mode) => {
  const root = tempFolder()
  const [from, to] = [join(root, 'from'), join(root, 'to')]
  writeFileSync(from, 'new')
  writeFileSync(to, 'old')
  chmodSync(from, incoming)
  chmodSync(to, there)
  moveInto(from, to)
  expect([readFileSync(to, 'utf8'), modeOf(to)]).toEqual(['new', mode])
  chmodSync(to, there)
  writeUnedited(root, to, 'made here', fileStamp(to))
  expect([readFileSync(to, 'utf8'), modeOf(to)]).toEqual(['made here', there.toString(8)])
})

test('where one file of several cannot be put back, the others are all the same', async () => {
  const root = tempFolder()
  const [one, other] = [join(root, 'one.txt'), join(root, 'other.txt')]
  for (const file of [one, other]) writeFileSync(file, 'old')
  const work = allOrNone(root, async replace => {
    for (const file of [one, other]) {
      writeFileSync(`${file}.new`, 'new')
      expect(replace(`${file}.new`, file, fileStamp(file))).toBe(true)
    }
    const scratch = dirname(tmpIn(root, 'any'))
    rmSync(join(scratch, readdirSync(scratch)[0]!))
    throw new Error('one more could not be had')
  })
  await expect(work).rejects.toThrow('one more could not be had')
  expect([one, other].map(file => readFileSync(file, 'utf8')).sort()).toEqual(['new', 'old'])
})

test("what a killed process left goes after a day, but not what may be a person's only copy", () => {
  const root = tempFolder()
  const folder = dirname(tmpIn(root, 'first'))
  const [lost, precious] = ['kept', 'rewound'].map(tag => join(folder, `${tag}-1-1700000000000-abc123`))
  for (const file of [lost!, precious!]) writeFileSync(file, 'text')
  tmpIn(root, 'next')
  expect([lost!, precious!].map(existsSync)).toEqual([false, true])
})

test('nothing is swept where a link in a folder that somebody sent leads', () => {
  const [root, own] = [tempFolder(), tempFolder()]
  const precious = join(own, 'notes-1700000000000-a')
  writeFileSync(precious, 'mine')
  mkdirSync(join(root, '.quarn'))
  symlinkSync(own, join(root, '.quarn/velloran-tmp'))
  expect(() => tmpIn(root, 'any')).toThrow('a link to somewhere outside')
  expect(existsSync(precious)).toBe(true)
})
