/*
 * Takes the looks of the same six names twice, through `lstatSync` and then, after `askDirectly`,
 * through `statx` where it could be loaded, and expects equal numbers.
 */
import { mkdirSync, symlinkSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { askDirectly, lookIn, looksOf } from './file-looks.ts'

test('files look the same, whether the platform is asked or the system itself', () => {
  const folder = tempFolder('looks')
  writeFileSync(join(folder, 'ä.txt'), 'text', { mode: 0o751 })
  writeFileSync(join(folder, 'large'), '')
  // Above 2 ** 32, so the size fills two words: 705,032,704 + 1 * 4,294,967,296.
  truncateSync(join(folder, 'large'), 5_000_000_000)
  writeFileSync(join(folder, 'old'), 'old')
  // Before 1970 the seconds are negative: -86,401 s and 750,000,000 ns make -86,400,250 ms.
  utimesSync(join(folder, 'old'), 1.5, -86_400.25)
  mkdirSync(join(folder, 'below'))
  symlinkSync('old', join(folder, 'link'))
  const names = ['ä.txt', 'large', 'old', 'below', 'link', 'gone']
  const before = looksOf(`${folder}/`, names)
  expect(lookIn(before, 1)?.size).toBe(5_000_000_000)
  expect(lookIn(before, 5)).toBeUndefined()
  askDirectly()
  expect(looksOf(`${folder}/`, names)).toEqual(before)
})
