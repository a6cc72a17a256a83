/*
 * Checks the two ways of showing a byte count, and the reading of a typed size.
 */
import { expect, test } from 'vitest'
import { fmtSize, formatBytes, parseSize } from './sizes.ts'

// 1048064 is exactly 1023.5 KB, which moves on to MB rather than being rounded to "1024 KB".
test.each([
  [1023, '1023 B'],
  [1024, '1 KB'],
  [1536, '1.5 KB'],
  [1047552, '1023 KB'],
  [1048064, '1 MB'],
  [5 * 1024 ** 5, '5120 TB'],
  [-1, '0 B'],
  [Number.NaN, '0 B'],
  ['12', '0 B'],
])('%s bytes are shown as %s', (bytes, shown) => {
  expect(formatBytes(bytes)).toBe(shown)
})

test.each([
  [0, '0 KB'],
  [1536, '2 KB'],
  [1024 ** 2, '1 MB'],
  [1.5 * 1024 ** 3, '1.5 GB'],
])('%s bytes are spoken of as %s', (bytes, said) => {
  expect(fmtSize(bytes)).toBe(said)
})

// `1.5` has no unit and is read as GB: 1.5 * 1073741824.
test.each([
  ['2.5gb', 2684354560],
  ['700 MB', 734003200],
  ['1.5', 1610612736],
  [' Off ', 'no limit'],
  ['5k', 'unreadable'],
  ['.5gb', 'unreadable'],
  [null, 'unreadable'],
])('the size %j reads as %s', (text, size) => {
  expect(parseSize(text)).toBe(size)
})
