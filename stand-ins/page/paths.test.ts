/*
 * Checks with sample paths which name is shown for a file, and how a rename is told from a move.
 */
import { expect, test } from 'vitest'
import { formerly, nameOf } from './paths.ts'

test.each([
  ['docs/plan.txt', 'plan.txt'],
  ['C:\\docs\\', 'docs'],
  ['a\nb/plan.txt', 'plan.txt'],
  ['docs/invoice\u202efdp.exe', 'invoicefdp.exe'],
])('%j is shown as %s', (path, name) => expect(nameOf(path)).toBe(name))

// A new name is told before a new folder.
test.each([
  ['a/Dawn.jpg', 'a/x.jpg', 'was x.jpg'],
  ['b/x.jpg', 'a/x.jpg', 'was in a'],
  ['b/x.jpg', 'x.jpg', 'was in the project’s own folder'],
  ['x.jpg', 'x.jpg', undefined],
])('%s, once %s: %s', (path, from, told) => {
  expect(formerly(path, from)).toBe(told)
})
