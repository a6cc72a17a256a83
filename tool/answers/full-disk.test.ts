/*
 * Checks that only the system's words for a full disk are replaced, wherever they stand in a text.
 */
import { expect, test } from 'vitest'
import { fullDiskPlain } from './full-disk.ts'

// A data folder on a full disk would add its path here.
test.each([
  ['not saved: ENOSPC: no space left on device, write', 'not saved: the disk is full: make room there'],
  ["ENOSPC: no space left on device, open '/a, b/c.txt'", 'the disk is full: make room there'],
  ['could not save: no space left on this disk', 'could not save: the disk is full: make room there'],
  ['no space left for words', 'no space left for words'],
])('%s', (said, plain) => {
  expect(fullDiskPlain(said)).toBe(plain)
})
