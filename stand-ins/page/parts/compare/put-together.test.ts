/*
 * Chooses a part in one file, then checks that a second file where the very same texts meet still
 * has its place open, while the first file, opened again, has none left.
 */
import { expect, test } from 'vitest'
import { pretendBrowser } from '../../../../test/support/pretended-browser.ts'

test('what was chosen in one file is not taken for chosen in another one, where the same texts meet', async () => {
  pretendBrowser()
  const { choosePart, left, read } = await import('./put-together.tsx')
  const { together } = await import('../../state/clash.ts')
  const open = (path: string) => {
    together.value = path
    read.value = { parts: [{ was: '\n1.0', theirs: '\n1.1', yours: '\n2.0' }], onPath: '', theirs: '', yours: '' }
    return left.value.length
  }
  expect(open('package.json')).toBe(1)
  choosePart(left.value[0]!, 'theirs')
  expect([open('readme.md'), open('package.json')]).toEqual([1, 0])
})
